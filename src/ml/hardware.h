#pragma once

#include "base/types.h"

namespace BRIVO {

struct Adapter;

// The properties of a GPU that decide which operators, tensor layouts and kernels it supports.
struct MlHardware {
    u32 platformCode;
    i32 productFamily;
    u16 deviceId;
    bool hasMvnSwitch;
    u64 tensorAlignment;  // of the first element, in bytes
    u32 coreFamily;
    u32 tier;

    // Whether the deep-learning plug-in is used on this GPU. Only such GPUs support NHWC pooling and grouped
    // convolutions.
    bool IsPluginPlatform() const { return platformCode >= 1270; }
    // Whether the GPU supports LSTM, normalization and all convolutions of NHWC input.
    bool IsModernFamily() const { return productFamily >= 15; }
    bool HasMvn() const { return IsModernFamily() && hasMvnSwitch; }
};

MlHardware MlHardwareOf(const Adapter& adapter);

bool IsKzConvolutionPlatform(const MlHardware& hardware);

}  // namespace BRIVO
