#pragma once

#include <gtest/gtest.h>

#include <span>
#include <string>

#include "base/types.h"

namespace sim {

// Checks a token stream with independent tools: `vkd3d-compiler` must translate it without a warning, and
// `spirv-val` must accept the result. `listing` gets the translation as text.
//
//     EXPECT_TRUE(sim::IsValidShader(tokens::CodeOf<MyShader>()));
testing::AssertionResult IsValidShader(std::span<const u32> tokens, std::string* listing = nullptr);

}  // namespace sim
