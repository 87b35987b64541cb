#include "profile/application_profile.h"

#include "platform/process.h"
#include "profile/parameter_store.h"
#include "profile/process_identity.h"
#include "profile/profile_module.h"
#include "profile/setting_applier.h"

namespace BRIVO {

namespace {

using siblings::ProfileList;
using siblings::ProfileParamEntry;
using siblings::ProfileShaderEntry;

constexpr ddi::Format AllDepthFormats[] = {ddi::Format::D16_UNORM, ddi::Format::D24_UNORM_S8_UINT,
                                           ddi::Format::D32_FLOAT, ddi::Format::D32_FLOAT_S8X24_UINT};

// The module that the installation names for the running application, when it may be used.
std::optional<ProfileModule> LoadModuleOfApplication(bool discrete) {
    const std::string program = platform::ProgramName();
    const std::string status = ReadDailParameter(program, "AilDllStatus", discrete);
    if (status != "1" && status != "2" && status != "3") return std::nullopt;
    const std::string path = ReadDailParameter(program, "AilDllFullPath", discrete);
    if (!path.starts_with("C:\\")) return std::nullopt;
    return ProfileModule::Load(path, program);
}

}  // namespace

ApplicationProfile::ApplicationProfile(ddi::FrontEndAdapterBlock& block)
    : D3D9On12Loaded(IsD3D9On12Loaded()), DepthFormats(AllDepthFormats) {
    const HardwareSwitches asGiven = DecodeHardwareSwitches(block);
    ApplyBuiltInRules(IdentifyApplication(), block.platform, asGiven);
    if (const auto module = LoadModuleOfApplication(asGiven.isDiscrete)) ApplyLists(*module, block);
}

// The module's word counts more than the built-in rules, except for widths of single shaders. A list that it
// fails to hand out changes nothing.
void ApplicationProfile::ApplyLists(const ProfileModule& module, ddi::FrontEndAdapterBlock& block) {
    if (const auto list = module.Pull<ProfileParamEntry>(ProfileList::Settings)) {
        ApplySettings(*list, block);
    }
    if (const auto list = module.Pull<ProfileParamEntry>(ProfileList::ExtendedSettings)) {
        ApplyExtendedSettings(*list, block);
    }
    if (const auto list = module.Pull<ProfileParamEntry>(ProfileList::ProfileFlags)) {
        ApplyProfileFlags(*list, ProfileFlags);
    }
    if (const auto list = module.Pull<ProfileShaderEntry>(ProfileList::ShaderSimdWidths)) {
        for (const ProfileShaderEntry& entry : *list) {
            ShaderSimdOverrides.Add(entry.shader, static_cast<u32>(entry.value));
        }
    }
    if (const auto list = module.Pull<ProfileShaderEntry>(ProfileList::ShaderReplacements)) {
        for (const ProfileShaderEntry& entry : *list) {
            if (entry.value != 0) {
                ShaderReplacements.Replace(entry.shader, reinterpret_cast<const u32*>(entry.value));
            } else {
                ShaderReplacements.Remove(entry.shader);
            }
        }
    }
}

}  // namespace BRIVO
