#pragma once

#include <span>

#include "ddi/format.h"
#include "ddi/front_end_block.h"
#include "gpu/hardware_switches.h"
#include "profile/process_identity.h"
#include "profile/shader_overrides.h"
#include "profile/tracked_pixel_shaders.h"

namespace BRIVO {

class ProfileModule;
struct Application;

// What the driver does differently for the running application. Built once, while the adapter opens. After
// that, all threads use it without a lock, and only `PixelShaders` still changes. The switches lie together,
// so that a hot path touches one cache line.
class ApplicationProfile {
  public:
    // `block` is the adapter's own copy of the front end's block. The profile changes its setting words.
    explicit ApplicationProfile(ddi::FrontEndAdapterBlock& block);

    bool RootTableTracking = false;      // descriptor tables of draws survive a change of the root signature
    bool PixelShaderTracking = false;    // stencil-cache optimization, driven by the pixel shader in use
    bool ContextCreationSwitch = false;  // the kernel-mode driver is told of new devices and contexts
    bool NullDescriptorInit = false;     // new heaps of views are filled with null views
    bool DepthFormatSwitch = false;      // formats in `DepthFormats` get no hierarchical depth
    bool ArrayLayoutSwitch = false;      // no fast clears for texture arrays with unordered access
    bool ResourceLayoutSwitch = false;   // no lossless or multisample compression for placed resources
    bool ComputeShaderMatch = false;     // `ComputeCompiler` compiles its `ForcedSimd32Shaders` for 32 lanes

    // Also passed on to the compiler module.
    u32 ProfileFlags = 0;
    static constexpr u32 ExtraFormatSupportFlag = 1 << 18;
    bool ExtraFormatSupport() const { return (ProfileFlags & ExtraFormatSupportFlag) != 0; }

    std::span<const ddi::Format> DepthFormats;

    ShaderOverrides<u32> ShaderSimdOverrides;        // the width that a shader is compiled for
    ShaderOverrides<const u32*> ShaderReplacements;  // code to use in place of a shader's own; never null

    TrackedPixelShaders PixelShaders;  // used while PixelShaderTracking is on

    ProcessIdentity Identity;

  private:
    void ApplyBuiltInRules(Application application, const ddi::PlatformDescription& platform,
                           const HardwareSwitches& switches);
    void ApplyLists(const ProfileModule& module, ddi::FrontEndAdapterBlock& block);
};

}  // namespace BRIVO
