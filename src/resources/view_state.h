#pragma once

#include "gpu/surface_state.h"
#include "siblings/skm.h"

namespace BRIVO {

// All that a texture decides in the surface states of its views. Asked for once, as the answers come from
// another module.
SurfaceStateDescriptor EncodeViewSurfaceStateLayout(const siblings::SkmResourceInfo& layout, u64 gpuAddress,
                                                    u32 cacheControl);

// The fields of a view that say how its auxiliary surface lies, as its seventh dword has them.
u32 DescribeAuxiliaryPitches(const siblings::SkmResourceInfo& layout);

}  // namespace BRIVO
