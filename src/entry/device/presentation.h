#pragma once

#include "core/device.h"

// The entries of the presentation table.

namespace BRIVO {

class Resource;

struct GammaCaps {
    static constexpr u32 ControlPoints = 256;  // reported by the driver; `positions` has room for more
    u32 hasScaleAndOffset;
    f32 highestValue;
    f32 lowestValue;
    u32 controlPointCount;
    f32 positions[1025];
};

struct GammaCapsArguments {
    const void* device;
    GammaCaps* caps;  // out
};
HRESULT GetGammaCaps(const GammaCapsArguments* arguments);

// The device and the resource are either both handles or both the driver's own objects.
struct DisplayModeArguments {
    const void* device;
    const void* image;
    u32 subresource;
};
static_assert(sizeof(DisplayModeArguments) == 24);
// Makes the display show the image.
HRESULT SetDisplayMode(const DisplayModeArguments* arguments);

struct PresentDurationArguments {
    const void* device;  // its handle, or the object
    u32 target;
    u32 desired;
    u32 closestSmaller;  // out: a supported duration, or 0 if there is none
    u32 closestLarger;   // out: likewise
};
static_assert(sizeof(PresentDurationArguments) == 24);
HRESULT CheckPresentDurationSupport(PresentDurationArguments* arguments);

}  // namespace BRIVO
