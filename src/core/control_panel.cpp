#include "core/control_panel.h"

#include <algorithm>

#include "platform/path.h"
#include "platform/process.h"
#include "platform/registry.h"

namespace BRIVO {

namespace {

constexpr char SettingsKey[] = "Software\\Orvex\\Display\\vrdxtun\\3D";

// What the registry holds for a single program. A shorter value leaves the rest 0.
struct ProgramSettings {
    static constexpr std::size_t LargestSize = 552;
    u32 forcedAnisotropy;
    u32 reserved1;
    u32 forcedSampleCount;
    u32 antiAliasingLevel;
    u32 reserved4[2];
    u32 sharpeningLevel;
    u32 sharpeningStrength;
};

template <class Record>
void CopyInto(Record& record, const std::vector<u8>& data) {
    std::copy_n(data.begin(), std::min(data.size(), sizeof record), reinterpret_cast<u8*>(&record));
}

std::string FileNameWithShortExtension(std::string_view path) {
    const std::string_view name = platform::FileName(path);
    const std::size_t dot = name.rfind('.');
    return std::string(dot == name.npos ? name : name.substr(0, dot + 4));
}

}  // namespace

std::string ApplicationSettingsName() {
    if (const auto id = platform::ApplicationUserModelId()) {
        constexpr std::size_t LongestName = 259;
        return platform::Narrow(id->substr(0, id->find_last_of(u'_'))).substr(0, LongestName);
    }
    return FileNameWithShortExtension(platform::ExecutablePath());
}

ControlPanelSettings ReadControlPanel3DSettings() {
    ControlPanelSettings settings;
    const auto key = platform::RegistryKey::Open(platform::RegistryRoot::LocalMachine, SettingsKey);
    if (!key) return settings;

    if (const platform::RegistryValue* global = key->Find("global")) CopyInto(settings, global->data);
    if (settings.hasProgramSettings == 0) return settings;

    const platform::RegistryValue* own = key->Find(ApplicationSettingsName());
    if (own == nullptr || own->data.size() > ProgramSettings::LargestSize) return settings;
    ProgramSettings chosen{};
    CopyInto(chosen, own->data);
    settings.forcedAnisotropy = chosen.forcedAnisotropy;
    settings.forcedSampleCount = chosen.forcedSampleCount;
    settings.antiAliasingLevel = chosen.antiAliasingLevel;
    settings.sharpeningLevel = chosen.sharpeningLevel;
    settings.sharpeningStrength = chosen.sharpeningStrength;
    return settings;
}

}  // namespace BRIVO
