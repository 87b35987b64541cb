#include "profile/profile_module.h"

#include <span>

#include "platform/registry.h"
#include "platform/settings.h"
#include "platform/trust.h"
#include "siblings/profile_settings.h"

namespace BRIVO {

namespace {

using namespace siblings;

// A module that exceeds these limits is faulty. The application must start all the same.
constexpr int MaxModeChanges = 4;
constexpr int MaxCallsForOneList = 4096;

// Without the padding check, a signature no longer covers the whole file.
bool IsCertPaddingCheckDisabled() {
    const auto key = platform::RegistryKey::Open(platform::RegistryRoot::LocalMachine,
                                                 "Software\\Microsoft\\Cryptography\\Wintrust\\Config");
    const platform::RegistryValue* value = key ? key->Find("EnableCertPaddingCheck") : nullptr;
    if (value == nullptr || value->type != platform::RegistryType::Text) return false;
    return value->data == std::vector<u8>{'0'} || value->data == std::vector<u8>{'0', '\0'};
}

bool VerifySignerSubject(std::string_view subject) {
    for (const char* setting : {"ProfileModuleSigner", "ProfileModuleAlternateSigner"}) {
        const std::string expected = platform::InstallationText(setting);
        if (!expected.empty() && subject.starts_with(expected)) return true;
    }
    return false;
}

// Calls the module. One that throws is treated like one that refuses.
i32 Ask(ProfileModuleEntry* entry, ProfileModuleRequest& request) {
    constexpr i32 Refusal = -1;
    try {
        return entry(&request);
    } catch (...) {
        return Refusal;
    }
}

// If the module asks for another mode, changes `mode` to that.
i32 QueryAvailableProfile(ProfileModuleEntry* getAvailableProfile, const std::string& application,
                          u32& mode) {
    u64 areaOfModule = 0;
    ProfileModuleRequest request{.mode = mode, .processName = application.c_str(), .payload = &areaOfModule};
    const i32 status = Ask(getAvailableProfile, request);
    if (status == RetryInOtherMode) mode = request.mode;
    return status;
}

// Returns the mode in which the module serves the application; 0 if it does not.
u32 AgreeOnMode(ProfileModuleEntry* getAvailableProfile, const std::string& application) {
    u32 mode = ProfileModuleRequest::FirstMode;
    for (int change = 0; change <= MaxModeChanges; ++change) {
        if (mode != ProfileModuleRequest::FirstMode && mode != ProfileModuleRequest::ListMode) return 0;
        const i32 status = QueryAvailableProfile(getAvailableProfile, application, mode);
        if (status != RetryInOtherMode) return status == 0 ? mode : 0;
    }
    return 0;
}

}  // namespace

std::optional<ProfileModule> ProfileModule::LoadProfileModule(std::string_view path,
                                                              std::string application) {
    if (IsCertPaddingCheckDisabled()) return std::nullopt;
    const auto file = platform::SignedFile::Open(path);
    if (!file || !VerifySignerSubject(file->Signer())) return std::nullopt;

    platform::Module module = file->Load();
    auto* const getAvailableProfile = module.Entry<ProfileModuleEntry>(GetAvailableProfileName);
    auto* const getParams = module.Entry<ProfileModuleEntry>(GetParamsName);
    if (getAvailableProfile == nullptr || getParams == nullptr) return std::nullopt;
    const u32 mode = AgreeOnMode(getAvailableProfile, application);
    if (mode == 0) return std::nullopt;
    module.KeepLoaded();
    if (mode != ProfileModuleRequest::ListMode) return std::nullopt;
    return ProfileModule(getParams, std::move(application));
}

template <class Entry>
std::optional<std::vector<Entry>> ProfileModule::Pull(ProfileList list, std::size_t expectedCount) const {
    constexpr i32 Capacity = 3;
    Entry entries[Capacity];
    ProfileListRequest listRequest{
        .list = list, .capacity = Capacity, .entries = entries, .entriesBytes = sizeof entries};
    ProfileModuleRequest request{
        .mode = ProfileModuleRequest::ListMode, .processName = application_.c_str(), .payload = &listRequest};
    std::vector<Entry> pulled;
    pulled.reserve(expectedCount);
    for (int call = 0; call < MaxCallsForOneList; ++call) {
        const i32 count = Ask(getParams_, request);
        if (count < 0 || count > Capacity) return std::nullopt;
        for (const Entry& entry : std::span(entries, entries + count)) pulled.push_back(entry);
        listRequest.startIndex += static_cast<u32>(count);
        if (count < Capacity) return pulled;
    }
    return std::nullopt;
}

std::optional<std::vector<ProfileParamEntry>> ProfileModule::ReadProfileParams(ProfileList list) const {
    return Pull<ProfileParamEntry>(list, list == ProfileList::Settings ? ProfileSettingCount : 0);
}

std::optional<std::vector<ProfileShaderEntry>> ProfileModule::ReadProfileHashParams(ProfileList list) const {
    return Pull<ProfileShaderEntry>(list, 0);
}

}  // namespace BRIVO
