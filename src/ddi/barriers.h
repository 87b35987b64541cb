#pragma once

#include "base/handle.h"

// How an application says that it is going to use a resource in another way.

namespace ddi {

using BRIVO::HandleRecord;

inline constexpr u32 AllSubresources = ~0u;

struct ResourceState {
    enum : u32 {
        Common = 0,  // also of what is presented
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

// Up to interface 10, which knows no ranged barrier.
struct OlderResourceBarrier {
    BarrierType type;
    u32 flags;
    const HandleRecord* resource;  // the one before, of aliasing barriers
    u32 subresource;               // this and the states: of transitions only
    u32 stateBefore;
    u32 stateAfter;
};
static_assert(sizeof(OlderResourceBarrier) == 32);

struct ResourceBarrier {
    BarrierType type;
    u32 flags;
    const HandleRecord* resource;
    u32 subresource;
    u32 stateBefore;
    u32 stateAfter;
    u64 rangeEnd;  // of ranged barriers, whose range begins in place of the second state
};
static_assert(sizeof(ResourceBarrier) == 40);

}  // namespace ddi
