#pragma once

#include <string>

#include "ml/lstm/description.h"

namespace BRIVO {

inline constexpr u32 LstmGroupWidth = 8;

// The first step of a direction starts from the initial states, or from none; a later one from what the
// previous step has written.
enum class LstmStep { First, Later };

std::string FormatLstmGemmKernelOptions(const LstmCreateDesc& lstm, LstmStep step);
// `direction` is 0, or 1 for the second direction of a bidirectional LSTM, which has its own activations.
std::string FormatLstmEltKernelOptions(const LstmCreateDesc& lstm, LstmStep step, u32 direction);

}  // namespace BRIVO
