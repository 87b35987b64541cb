#pragma once

#include <cstddef>

#include "base/handle.h"

// How the runtime describes descriptor heaps.

namespace ddi {

struct DescriptorHeapType {
    enum : u32 { Views, Samplers, RenderTargets, DepthStencils, Count };
};

struct DescriptorHeapDescription {
    static constexpr u32 CpuVisible = 1;
    static constexpr u32 GpuVisible = 2;

    u32 type;
    u32 count;
    u32 flags;
};
static_assert(sizeof(DescriptorHeapDescription) == 12);

}  // namespace ddi
