#pragma once

#include <optional>

#include "sim/device.h"
#include "sim/host/frame/picture.h"

// A small application that takes one frame through the driver's tables. It renders on one device and presents
// on another: a device that has made a multisampled resource does without the post-processing passes.

namespace frame {

struct Settings {
    sim::FrontEnd frontEnd;
    ddi::DdiVersion version = sim::Device::Newest;
    u32 width = 96;
    u32 height = 64;
};

// The results of a frame.
struct Outcome {
    HRESULT result = S_OK;  // of the first call that failed; nothing else is filled then
    Picture before;         // the back buffer as the application left it
    Picture after;          // the back buffer as it was presented
    bool presentsBackBuffer = false;
    u64 passedSamples = 0;                  // of the occlusion query
    std::optional<std::vector<f32>> edges;  // none if the interface has no meta-commands
};

// Plays the frame, from opening the adapter to closing it.
Outcome Play(sim::Runtime& runtime, const Settings& settings);

}  // namespace frame
