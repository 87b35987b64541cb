#pragma once

#include <string>
#include <string_view>

#include "base/types.h"

// The option texts of kernel compiles, as far as the driver itself reads and extends them.

namespace BRIVO {

// Returns the decimal number after the first `name` in the text, as in "-DLWS_SIZE_X="; 0 if the name does
// not occur. Throws E_INVALIDARG if no such number follows.
i32 ParseIntegerOption(std::string_view name, std::string_view options);

// Appends the options for compiling KZ source for this GPU. Throws DXGI_ERROR_UNSUPPORTED if the KZ compiler
// does not know the GPU.
void AppendCrossCompileOptions(u32 platformCode, std::string& options);
bool HasCrossCompileOptions(std::string_view options);

// Marks the code as a precompiled kernel.
inline constexpr std::string_view BinaryOption = " -clbin ";

}  // namespace BRIVO
