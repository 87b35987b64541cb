#pragma once

#include "gpu/surface_state.h"
#include "siblings/skm.h"

namespace BRIVO {

// Encodes the fields of a view's surface state that depend only on the texture. Resources keep the result,
// because it takes calls to another module.
SurfaceStateDescriptor EncodeViewSurfaceStateLayout(const siblings::SkmResourceInfo& layout, u64 gpuAddress,
                                                    u32 cacheControl);

// The pitches of an auxiliary surface, as encoded in the seventh dword of a surface state.
u32 DescribeAuxiliaryPitches(const siblings::SkmResourceInfo& layout);

}  // namespace BRIVO
