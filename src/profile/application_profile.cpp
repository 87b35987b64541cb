#include "profile/application_profile.h"

#include "platform/process.h"
#include "profile/known_applications.h"
#include "profile/parameter_store.h"
#include "profile/profile_module.h"
#include "profile/setting_applier.h"

namespace BRIVO {

namespace {

using siblings::ProfileList;
using siblings::ProfileShaderEntry;

constexpr ddi::Format AllDepthFormats[] = {ddi::Format::D16_UNORM, ddi::Format::D24_UNORM_S8_UINT,
                                           ddi::Format::D32_FLOAT, ddi::Format::D32_FLOAT_S8X24_UINT};

// Loads the module that the user's parameter store names for the running application. Returns nothing if
// there is none or if it may not be used.
std::optional<ProfileModule> LoadModuleOfApplication(bool discrete) {
    const std::string program = platform::ProgramName();
    const DailParameters store(program, discrete);
    const std::string status = store.ReadDailParameter("AilDllStatus");
    if (status != "1" && status != "2" && status != "3") return std::nullopt;
    const std::string path = store.ReadDailParameter("AilDllFullPath");
    if (!path.starts_with("C:\\")) return std::nullopt;
    return ProfileModule::LoadProfileModule(path, program);
}

void LoadShaderSimdOverrides(ShaderOverrides<u32>& widths, const ProfileModule& module) {
    const auto list = module.ReadProfileHashParams(ProfileList::ShaderSimdWidths);
    if (!list) return;
    widths.MakeRoomFor(list->size());
    for (const ProfileShaderEntry& entry : *list)
        widths.AddReplacementEntry(entry.shader, static_cast<u32>(entry.value));
}

void LoadShaderReplacements(ShaderOverrides<const u32*>& replacements, const ProfileModule& module) {
    const auto list = module.ReadProfileHashParams(ProfileList::ShaderReplacements);
    if (!list) return;
    replacements.MakeRoomFor(list->size());
    for (const ProfileShaderEntry& entry : *list) {
        if (entry.value != 0) {
            replacements.Replace(entry.shader, reinterpret_cast<const u32*>(entry.value));
        } else {
            replacements.Remove(entry.shader);
        }
    }
}

}  // namespace

ApplicationProfile::ApplicationProfile(ddi::FrontEndAdapterBlock& block)
    : DepthFormats(AllDepthFormats), Identity(KnownApplications()) {
    const HardwareSwitches asGiven = DecodeHardwareSwitches(block);
    ApplyBuiltInRules(Identity.ApplicationId, block.platform, asGiven);
    if (const auto module = LoadModuleOfApplication(asGiven.isDiscrete)) ApplyLists(*module, block);
}

// The module's lists override the built-in rules, except for the SIMD widths of single shaders. A list that
// cannot be read changes nothing.
void ApplicationProfile::ApplyLists(const ProfileModule& module, ddi::FrontEndAdapterBlock& block) {
    if (const auto list = module.ReadProfileParams(ProfileList::Settings))
        ApplyProfileSettingsKind3(*list, block);
    if (const auto list = module.ReadProfileParams(ProfileList::ExtendedSettings))
        ApplyProfileSettingsKind4(*list, block);
    if (const auto list = module.ReadProfileParams(ProfileList::ProfileFlags))
        ApplyProfileSettingsKind5(*list, ProfileFlags);
    LoadShaderSimdOverrides(ShaderSimdOverrides, module);
    LoadShaderReplacements(ShaderReplacements, module);
}

}  // namespace BRIVO
