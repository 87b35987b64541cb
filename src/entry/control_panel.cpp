#include "entry/control_panel.h"

#include "base/bytes.h"
#include "platform/path.h"
#include "platform/process.h"
#include "platform/registry.h"

namespace BRIVO {

namespace {

constexpr char SettingsKey[] = "Software\\Orvex\\Display\\vrdxtun\\3D";

// The layouts of the two registry values; a shorter value leaves the rest 0.
struct GlobalSettings {
    u32 perApplication;
    u32 reserved;
    u32 scaleSwitch;
};
struct ApplicationSettings {
    u32 forcedAnisotropy;
    u32 reserved0;
    u32 forcedSampleCount;
    u32 antiAliasingLevel;
    u32 reserved1[2];
    u32 sharpeningLevel;
    u32 sharpeningStrength;
    u8 reserved2[520];
};
static_assert(sizeof(ApplicationSettings) == 552);

template <class Record>
Record FirstBytesAs(const std::vector<u8>& data) {
    Record record{};
    std::memcpy(&record, data.data(), std::min(data.size(), sizeof record));
    return record;
}

std::string FileNameWithShortExtension(const std::string& path) {
    const std::string name = path.substr(path.find_last_of('\\') + 1);
    const std::size_t dot = name.find_last_of('.');
    return dot == name.npos ? name : name.substr(0, dot + 4);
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

    const platform::RegistryValue* global = key->Find("global");
    if (global == nullptr) return settings;
    const auto forAll = FirstBytesAs<GlobalSettings>(global->data);
    settings.scaleSwitch = forAll.scaleSwitch;
    if (forAll.perApplication == 0) return settings;

    const platform::RegistryValue* own = key->Find(ApplicationSettingsName());
    if (own == nullptr || own->data.size() > sizeof(ApplicationSettings)) return settings;
    const auto chosen = FirstBytesAs<ApplicationSettings>(own->data);
    settings.forcedAnisotropy = chosen.forcedAnisotropy;
    settings.forcedSampleCount = chosen.forcedSampleCount;
    settings.antiAliasingLevel = chosen.antiAliasingLevel;
    settings.sharpeningLevel = chosen.sharpeningLevel;
    settings.sharpeningStrength = chosen.sharpeningStrength;
    return settings;
}

}  // namespace BRIVO
