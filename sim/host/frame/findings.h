#pragma once

#include <string>

#include "sim/host/frame/frame.h"

// Checks the result of a frame.

namespace frame {

struct Finding {
    std::string step;
    std::string text;
    bool isRight;
};

// Returns a finding for each step of the application. `gpu` must have run the frame to its end.
std::vector<Finding> CheckSteps(const Outcome& outcome, const sim::Gpu& gpu);
// Checks that each pass has changed the edges of the image, and that nothing else has changed.
std::vector<Finding> CheckPasses(const Outcome& outcome);

}  // namespace frame
