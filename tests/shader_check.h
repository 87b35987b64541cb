#pragma once

#include <gtest/gtest.h>

#include <span>
#include <string>

#include "base/types.h"

namespace sim {

// Shows a token stream to tools that we did not write: `vkd3d-compiler` translates it without a complaint,
// and `spirv-val` accepts the result. `listing` gets the translation as text.
//
//     EXPECT_TRUE(sim::IsValidShader(tokens::CodeOf<MyShader>()));
testing::AssertionResult IsValidShader(std::span<const u32> tokens, std::string* listing = nullptr);

}  // namespace sim
