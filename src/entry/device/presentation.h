#pragma once

#include "core/device.h"

// The entries of the presentation table. Their records name the driver's objects themselves, not handles.

namespace BRIVO {

class Resource;

struct GammaCaps {
    static constexpr u32 ControlPoints = 256;
    u32 hasScaleAndOffset;
    f32 highestValue;
    f32 lowestValue;
    u32 controlPointCount;
    f32 positions[ControlPoints];
};

struct GammaCapsArguments {
    Device* device;
    GammaCaps* caps;  // out
};
HRESULT GetGammaCaps(const GammaCapsArguments* arguments);

struct DisplayModeArguments {
    const Device* device;
    const Resource* image;
};
// The display shows the image from now on.
HRESULT SetDisplayMode(const DisplayModeArguments* arguments);

struct PresentDurationArguments {
    Device* device;
    u32 target;
    u32 desired;
    u32 closestSmaller;  // out; 0 when the display cannot do it
    u32 closestLarger;   // out
};
HRESULT CheckPresentDurationSupport(PresentDurationArguments* arguments);

}  // namespace BRIVO
