#include "profile/process_identity.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <unordered_set>

#include "base/hash.h"
#include "base/table.h"
#include "base/text.h"
#include "platform/module.h"
#include "platform/process.h"
#include "platform/version_info.h"
#include "profile/known_applications.h"

namespace BRIVO {

namespace {

using TokenHashSet = std::unordered_set<u64>;

u64 HashText(std::string_view text) {
    return CityHash64(text.data(), text.size());
}

// Adds the hashes of the tokens in `text`. A quoted part is one token, even with separators in it. Empty
// tokens are left out.
void SplitQuotedTokens(TokenHashSet& tokens, std::string_view text, char separator) {
    for (bool quoted = false;; quoted = !quoted) {
        const std::size_t quote = text.find('"');
        std::string_view segment = text.substr(0, quote);
        while (!segment.empty()) {
            const std::size_t end = std::min(quoted ? segment.npos : segment.find(separator), segment.size());
            if (end != 0) tokens.insert(HashText(segment.substr(0, end)));
            segment.remove_prefix(std::min(end + 1, segment.size()));
        }
        if (quote == text.npos) return;
        text.remove_prefix(quote + 1);
    }
}

TokenHashSet CollectModulePathHashes() {
    TokenHashSet parts;
    for (const std::string& path : platform::LoadedModulePaths()) SplitQuotedTokens(parts, path, '\\');
    return parts;
}

TokenHashSet CollectCommandLineHashes() {
    constexpr std::size_t LongestLine = 32767;
    TokenHashSet tokens;
    SplitQuotedTokens(tokens, base::Lower(platform::CommandLine().value_or("").substr(0, LongestLine)), ' ');
    return tokens;
}

// The path of the texts in the version resource. It names their language and code page.
std::string VersionTextFolder() {
    char folder[40];
    const auto translation = platform::VersionTranslation();
    if (translation && translation->size() == 4) {
        const std::vector<u8>& bytes = *translation;
        std::snprintf(folder, sizeof folder, "\\StringFileInfo\\%02X%02X%02X%02X\\", bytes[1], bytes[0],
                      bytes[3], bytes[2]);
    } else {
        std::snprintf(folder, sizeof folder, "\\StringFileInfo\\%04X04B0\\", platform::UserLanguageId());
    }
    return folder;
}

// Narrows characters to single bytes. A text with wider characters cannot be compared and counts as missing.
std::string NarrowVersionText(std::u16string_view text) {
    constexpr std::size_t LongestText = 255;
    text = text.substr(0, std::min(text.find(u'\0'), LongestText));
    if (std::ranges::any_of(text, [](char16_t c) { return c > 0xFF; })) return {};
    return {text.begin(), text.end()};
}

bool MatchVersionString(const ApplicationRecord::VersionText& expected) {
    const auto wide = platform::VersionText(VersionTextFolder() + expected.name);
    const std::string text = wide ? NarrowVersionText(*wide) : std::string();
    return !text.empty() && HashText(text) == expected.hash;
}

bool MatchesVersion(const ApplicationRecord& record) {
    return record.version.size() != 0 && std::ranges::all_of(record.version, MatchVersionString);
}

bool ContainsAny(const TokenHashSet& hashes, std::initializer_list<u64> wanted) {
    return std::ranges::any_of(wanted, [&](u64 hash) { return hashes.contains(hash); });
}

template <class Test>
u32 FirstMatch(std::span<const ApplicationRecord> known, Test test) {
    const auto match = std::ranges::find_if(known, test);
    return match != known.end() ? match->application.number : 0;
}

// Identifies the application by the program's name. Names in plain text take precedence over hashes.
u32 IdentifyApplication(std::span<const ApplicationRecord> known) {
    const std::string name = platform::ProgramName();
    if (const u32 application = ApplicationByProgramName(name)) return application;
    const u64 hash = HashText(name);
    u32 last = 0;
    for (const ApplicationRecord& record : known) {
        if (base::Contains(record.executableNames, hash)) last = record.application.number;
    }
    return last;
}

u32 FindApplicationId(std::span<const ApplicationRecord> known) {
    if (const u32 application = IdentifyApplication(known)) return application;
    const TokenHashSet parts = CollectModulePathHashes();
    if (const u32 application = FirstMatch(
            known, [&](const auto& record) { return ContainsAny(parts, record.modulePathParts); })) {
        return application;
    }
    if (const u32 application = FirstMatch(known, MatchesVersion)) return application;
    const TokenHashSet tokens = CollectCommandLineHashes();
    return FirstMatch(known,
                      [&](const auto& record) { return ContainsAny(tokens, record.commandLineTokens); });
}

bool DetectD3D9On12() {
    return platform::IsModuleLoadedWithAnyExtension("d3d9on12");
}

}  // namespace

ProcessIdentity::ProcessIdentity(std::span<const ApplicationRecord> known)
    : ApplicationId(FindApplicationId(known)), D3D9On12Loaded(DetectD3D9On12()) {}

}  // namespace BRIVO
