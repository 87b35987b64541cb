#pragma once

#include <string>

#include "ml/lstm/description.h"

namespace BRIVO {

inline constexpr u32 LstmGroupWidth = 8;

// The first step of a direction starts from the initial states, or from none; a later one from what the step
// before has written.
enum class LstmStep { First, Later };

std::string FormatLstmGemmKernelOptions(const LstmCreateDesc& lstm, LstmStep step);
// `direction` counts the LSTM's own: the second one has activations of its own.
std::string FormatLstmEltKernelOptions(const LstmCreateDesc& lstm, LstmStep step, u32 direction);

}  // namespace BRIVO
