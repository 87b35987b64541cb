#pragma once

#include <string>
#include <string_view>

namespace BRIVO {

// Reads a parameter of an application from the user's sealed store. Empty when the store holds none or when
// anything about it does not open. `discrete` chooses between the stores of the two kinds of adapter.
std::string ReadDailParameter(std::string_view application, std::string_view parameter, bool discrete);

}  // namespace BRIVO
