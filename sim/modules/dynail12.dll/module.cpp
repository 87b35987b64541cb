#include <algorithm>
#include <span>

#include "base/bytes.h"
#include "platform/registry.h"
#include "sim/installed_profile.h"

// The stand-in for the application-profile module.

namespace {

using namespace siblings;

sim::ModuleProfile* profile;

void FindProfile() {
    const auto key = platform::RegistryKey::Open(platform::RegistryRoot::LocalMachine, sim::ModuleProfileKey);
    profile = base::Load<sim::ModuleProfile*>(key->Find("Address")->data.data());
}

template <class Entry>
i32 Copy(const std::vector<Entry>& list, const ProfileListRequest& request) {
    const auto rest = std::span(list).subspan(std::min<std::size_t>(request.startIndex, list.size()));
    const std::size_t count = std::min<std::size_t>(rest.size(), request.capacity);
    std::copy_n(rest.data(), count, static_cast<Entry*>(request.entries));
    return static_cast<i32>(count);
}

i32 CopyEntries(const ProfileListRequest& request) {
    switch (request.list) {
        case ProfileList::ShaderSimdWidths:
            return Copy(profile->simdWidths, request);
        case ProfileList::Settings:
            return Copy(profile->settings, request);
        case ProfileList::ExtendedSettings:
            return Copy(profile->extendedSettings, request);
        case ProfileList::ProfileFlags:
            return Copy(profile->profileFlags, request);
        case ProfileList::ShaderReplacements:
            return Copy(profile->replacements, request);
    }
    return -1;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] i32 DynAIL12DLLGetAvailableProfile(ProfileModuleRequest* request) {
    FindProfile();
    ++profile->availabilityRequests;
    profile->application = request->processName;
    return profile->availability(request->mode);
}

extern "C" [[gnu::visibility("default")]] i32 DynAil12DLLGetParams(ProfileModuleRequest* request) {
    const auto& list = *static_cast<const ProfileListRequest*>(request->payload);
    return profile->listStatus(list.list, CopyEntries(list));
}
