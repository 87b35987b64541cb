#pragma once

#include <string>

#include "sim/host/frame/picture.h"

namespace frame {

// Two pictures of one size side by side, enlarged so that single pixels show. False when it cannot be
// written.
bool WritePng(const std::string& path, const Picture& left, const Picture& right);

}  // namespace frame
