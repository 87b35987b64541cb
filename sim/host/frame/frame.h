#pragma once

#include <optional>

#include "sim/device.h"
#include "sim/graphics_pipeline.h"
#include "sim/host/frame/picture.h"

// A small application that takes one frame through the driver's tables.

namespace frame {

struct Settings {
    sim::FrontEnd frontEnd;
    ddi::DdiVersion version = sim::Device::Newest;
    u32 width = 96;
    u32 height = 64;
};

// The target is cleared to the sky, and all but its top to the haze.
inline constexpr u32 Sky = 0xFFC88C50, Haze = 0xFFD2AA82;
constexpr u32 HorizonOf(u32 height) {
    return height * 5 / 8;
}

struct Model {
    sim::ShaderTraits pixelShader;
    u32 vertices;
    u32 instances;
};
// The first two are drawn by the list, the third by a bundle.
inline constexpr Model Ground{{.name = 2}, 6, 1}, Clouds{{.name = 3}, 12, 2}, Trees{Ground.pixelShader, 9, 5};

// What the application got back.
struct Outcome {
    HRESULT result = S_OK;  // of the first call that failed; nothing else is filled then
    Picture before;         // the back buffer as the application left it
    Picture after;          // and as it was presented
    bool presentsBackBuffer = false;
    std::optional<std::vector<f32>> edges;  // none where the interface has no meta-commands
};

// From opening the adapter to closing it.
Outcome Play(sim::Runtime& runtime, const Settings& settings);

}  // namespace frame
