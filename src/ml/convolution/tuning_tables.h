#pragma once

#include "ml/convolution/shape.h"

// Layers of known networks for which kernels were measured against the direct one. The tables identify a
// layer by a hash of its relevant sizes and attributes.

namespace BRIVO {

// The parts of the platform's description on which the measurements depend.
struct TunedPlatform {
    u32 platformCode;
    u32 coreFamily;
    u32 tier;
};

u64 GemmLikeTuningKey(const ConvolutionShape& shape, bool hasBias);
bool IsTunedForGemmLike(u64 key);

u64 GemmBasedTuningKey(const ConvolutionShape& shape, const TunedPlatform& platform);
bool IsTunedForGemmBased(u64 key);

}  // namespace BRIVO
