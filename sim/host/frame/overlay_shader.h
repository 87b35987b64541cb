#pragma once

#include <span>

#include "base/types.h"

namespace frame {

inline constexpr u32 OverlayGroupSide = 8;

// A compute shader that writes the pixels of t0 that are not transparent into u0.
std::span<const u32> OverlayShader();

}  // namespace frame
