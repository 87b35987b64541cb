#pragma once

#include <string>
#include <string_view>

#include "base/types.h"

// The option texts of kernel compiles, as far as the driver itself reads and extends them.

namespace BRIVO {

// The decimal number behind the first `name` in the text, as in "-DLWS_SIZE_X="; 0 when the name is not
// there. Throws E_INVALIDARG when what follows is no such number.
i32 ParseIntegerOption(std::string_view name, std::string_view options);

// Says that the code is KZ source, and for which GPU. Throws DXGI_ERROR_UNSUPPORTED for one that the KZ
// compiler does not know.
void AppendCrossCompileOptions(u32 platformCode, std::string& options);
bool HasCrossCompileOptions(std::string_view options);

// Says that the code is a precompiled kernel.
inline constexpr std::string_view BinaryOption = " -clbin ";

}  // namespace BRIVO
