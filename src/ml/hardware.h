#pragma once

#include "base/types.h"

namespace BRIVO {

struct Adapter;

// What decides which operators, layouts and kernels a GPU has.
struct MlHardware {
    u32 productFamily;
    i32 renderCoreFamily;
    u16 deviceId;
    bool hasMvnSwitch;
    u64 tensorAlignment;  // of the first element, in bytes
    u32 coreFamily;
    u32 tier;

    // With kernels that take NHWC tensors for pooling and for grouped convolutions.
    bool IsPluginFamily() const { return productFamily >= 1270; }
    // With LSTM, normalization and the convolutions of NHWC input.
    bool HasModernRenderCore() const { return renderCoreFamily >= 15; }
    bool HasMvn() const { return HasModernRenderCore() && hasMvnSwitch; }
};

MlHardware MlHardwareOf(const Adapter& adapter);

bool IsKzConvolutionPlatform(const MlHardware& hardware);

}  // namespace BRIVO
