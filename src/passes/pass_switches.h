#pragma once

#include <atomic>

#include "base/types.h"

namespace BRIVO {

// Which of the two post-processing passes run on the images of a device. The switches are atomic because
// creating a multisampled resource can turn passes off for good while other threads record.
struct PassSwitches {
    PassSwitches(u32 antiAliasingLevel, u32 sharpeningLevel)
        : antiAliases(antiAliasingLevel != 0),
          replacesMultisampling(antiAliasingLevel == 1),
          sharpens(sharpeningLevel != 0) {}

    std::atomic<bool> antiAliases;
    std::atomic<bool> replacesMultisampling;  // multisampled resources become single-sampled ones
    std::atomic<bool> sharpens;
};

}  // namespace BRIVO
