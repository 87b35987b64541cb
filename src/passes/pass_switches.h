#pragma once

#include <atomic>

#include "entry/control_panel.h"

namespace BRIVO {

// Which of the two post-processing passes run on the images of a device. Creating a multisampled resource can
// end them for good, while other threads record.
struct PassSwitches {
    explicit PassSwitches(const ControlPanelSettings& settings)
        : antiAliases(settings.antiAliasingLevel != 0),
          replacesMultisampling(settings.antiAliasingLevel == 1),
          sharpens(settings.sharpeningLevel != 0) {}

    std::atomic<bool> antiAliases;
    std::atomic<bool> replacesMultisampling;  // multisampled resources become single-sampled ones
    std::atomic<bool> sharpens;
};

}  // namespace BRIVO
