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
// Each pass has done its work at the edges of the image, and nothing else has changed.
std::vector<Finding> CheckPasses(const Outcome& outcome);

}  // namespace frame
