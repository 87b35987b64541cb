#pragma once

#include <string>

#include "sim/host/frame/picture.h"

namespace frame {

// Writes two pictures of the same size side by side, enlarged so that single pixels show. Returns false if
// the file cannot be written.
bool WritePng(const std::string& path, const Picture& left, const Picture& right);

}  // namespace frame
