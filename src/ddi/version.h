#pragma once

#include "base/types.h"

namespace ddi {

// The runtime's interfaces. The upper half is 12, the lower half is the number in the name.
enum InterfaceVersion : u32 {
    Interface2 = 0xC0002,
    Interface10 = 0xC000A,
    Interface20 = 0xC0014,
    Interface30 = 0xC001E,
    Interface40 = 0xC0028,
    Interface50 = 0xC0032,
    Interface60 = 0xC003C,
    Interface70 = 0xC0046,
    Interface80 = 0xC0050,
};

// The DDI version that a device uses: its interface in bits 32 to 63, its build in bits 16 to 31.
struct DdiVersion {
    static constexpr u32 LastBuild = 0xFFFF;

    u64 word = 0;

    static constexpr DdiVersion Of(u32 interface, u32 build = 0) {
        return {u64{interface} << 32 | build << 16};
    }
    constexpr u32 Interface() const { return static_cast<u32>(word >> 32); }
    constexpr u32 Build() const { return static_cast<u32>(word >> 16) & LastBuild; }

    constexpr bool IsDirect3D12() const { return Interface() >> 16 == 12; }
    constexpr bool HasCachedBlobs() const { return Interface() == Interface2; }
    constexpr bool AllocatesThroughCoreLayer() const { return Interface() >= Interface20; }
    constexpr bool HasShaderCache() const { return Interface() >= Interface20; }
    constexpr bool HasUnorderedAccessFlag() const { return Interface() >= Interface20; }
    constexpr bool KeepsCompressionForUnorderedAccess() const { return Interface() == Interface20; }
    constexpr bool HasVideoDevice() const { return Interface() >= Interface30; }
    constexpr bool CanDisableCodecs() const { return Interface() >= Interface40; }
    constexpr bool HasRayTracingPipelineFlags() const { return Interface() >= Interface70; }
    constexpr bool HasHardwareQueues() const { return Interface() >= Interface50; }
    constexpr bool HasHardwareMarkers() const { return Interface() >= Interface60; }
    // Whether the driver may look up memory by its GPU address, to read the application's data.
    constexpr bool HasReadsByGpuAddress() const { return Interface() >= Interface60; }
};

}  // namespace ddi
