#include "platform/version_info.h"

#include "platform/machine.h"

namespace platform {

std::optional<std::vector<u8>> VersionTranslation() {
    return WithMachine([](const Machine& m) { return m.versionTranslation; });
}

std::optional<std::u16string> VersionText(std::string_view path) {
    return WithMachine([&](const Machine& m) -> std::optional<std::u16string> {
        const auto text = m.versionTexts.find(path);
        return text != m.versionTexts.end() ? std::optional(text->second) : std::nullopt;
    });
}

}  // namespace platform
