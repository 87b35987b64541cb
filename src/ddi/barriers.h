#pragma once

#include "base/handle.h"

// Barriers, with which an application announces that it is going to use a resource in another way.

namespace ddi {

using BRIVO::HandleRecord;

inline constexpr u32 AllSubresources = ~0u;

struct ResourceState {
    enum : u32 {
        Common = 0,  // also the state of presented images
        VertexAndConstantBuffer = 0x1,
        IndexBuffer = 0x2,
        RenderTarget = 0x4,
        UnorderedAccess = 0x8,
        DepthWrite = 0x10,
        DepthRead = 0x20,
        NonPixelShaderResource = 0x40,
        PixelShaderResource = 0x80,
        StreamOut = 0x100,
        IndirectArgument = 0x200,
        CopyDestination = 0x400,
        CopySource = 0x800,
        ResolveDestination = 0x1000,
        ResolveSource = 0x2000,
        ShadingRateSource = 0x1000000,

        ShaderResource = NonPixelShaderResource | PixelShaderResource,
    };
};

enum class BarrierType : u32 { Transition, Aliasing, UnorderedAccess, Ranged };

// The two halves of a split barrier
struct BarrierFlags {
    static constexpr u32 BeginOnly = 1;
    static constexpr u32 EndOnly = 2;
};

// For interfaces 2 and 10, which have no ranged barriers.
struct OlderResourceBarrier {
    BarrierType type;
    u32 flags;
    const HandleRecord* resource;  // of aliasing barriers: the one used before
    u32 subresource;               // this and the two states are only for transitions
    u32 stateBefore;
    u32 stateAfter;
};
static_assert(sizeof(OlderResourceBarrier) == 32);

// In ranged barriers, the start of the range (64 bits) is in place of `stateAfter`.
struct ResourceBarrier {
    BarrierType type;
    u32 flags;
    const HandleRecord* resource;
    u32 subresource;
    u32 stateBefore;
    u32 stateAfter;
    u64 rangeEnd;  // only for ranged barriers
};
static_assert(sizeof(ResourceBarrier) == 40);

}  // namespace ddi
