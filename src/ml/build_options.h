#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "ml/tensor.h"

namespace BRIVO {

// Builds the text of a kernel's compile options. The locale does not change how numbers are written, so equal
// options always give the same text.
class BuildOptions {
  public:
    // Appends " -DNAME" or " -DNAME=value".
    BuildOptions& Define(std::string_view name);
    BuildOptions& Define(std::string_view name, std::string_view value);
    BuildOptions& Define(std::string_view name, f32 value);  // rounded to six significant digits
    template <std::integral Integer>
    BuildOptions& Define(std::string_view name, Integer value) {
        return Define(name, std::to_string(value));
    }
    BuildOptions& Append(std::string_view text);

    const std::string& Text() const { return text_; }

  private:
    std::string text_;
};

// The name of the type in a kernel's text: "float" or "half". Kernels compute in no other type.
constexpr std::string_view KernelFloatType(TensorDataType type) {
    return type == TensorDataType::Float32 ? "float" : "half";
}

std::string BuildSubgroupUnitTypeOptions(u32 subGroupSize, TensorDataType type);

}  // namespace BRIVO
