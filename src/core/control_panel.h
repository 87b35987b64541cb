#pragma once

#include <string>

#include "base/types.h"

namespace BRIVO {

// The control panel's 3D settings for the running program. The registry value with the settings for all
// programs has this layout, but may be shorter.
struct ControlPanelSettings {
    u32 hasProgramSettings = 0;  // programs may have settings of their own
    u32 reserved1 = 0;
    u32 scaleSwitch = 0;
    u32 reserved3[3] = {1};
    u32 forcedAnisotropy = 0;
    u32 reserved7 = 0;
    u32 forcedSampleCount = 0;
    u32 antiAliasingLevel = 0;  // not 0: the anti-aliasing pass runs before images are presented
    u32 scalePercentage = 50;
    u32 nonNegativeLodBias = 0;
    u32 sharpeningLevel = 0;  // not 0: the sharpening pass runs before images are presented
    u32 sharpeningStrength = 0;
};
static_assert(sizeof(ControlPanelSettings) == 56);

ControlPanelSettings ReadControlPanel3DSettings();

// The name under which the running program's settings are kept: that of its package, or of its file.
std::string ApplicationSettingsName();

}  // namespace BRIVO
