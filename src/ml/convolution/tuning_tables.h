#pragma once

#include "ml/convolution/shape.h"

// The layers of known networks on which a kernel was measured to beat the direct one. A table knows a layer
// by the hash of those of its numbers that count.

namespace BRIVO {

// The words of the platform's description by which measurements differ.
struct TunedPlatform {
    u32 productFamily;
    u32 coreFamily;
    u32 tier;
};

u64 GemmLikeTuningKey(const ConvolutionShape& shape, bool hasBias);
bool IsTunedForGemmLike(u64 key);

u64 GemmBasedTuningKey(const ConvolutionShape& shape, const TunedPlatform& platform);
bool IsTunedForGemmBased(u64 key);

}  // namespace BRIVO
