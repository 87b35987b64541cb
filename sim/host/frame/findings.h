#pragma once

#include <string>

#include "sim/host/frame/frame.h"

// Whether a frame came out as it should.

namespace frame {

struct Finding {
    std::string step;
    std::string text;
    bool isRight;
};

// One finding for each step of the application. The frame must have been played to its end on that GPU.
std::vector<Finding> CheckSteps(const Outcome& outcome, const sim::Gpu& gpu);
// Checks that each pass has changed the edges of the image, and that nothing else has changed.
std::vector<Finding> CheckPasses(const Outcome& outcome);

}  // namespace frame
