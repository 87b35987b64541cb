#include "ml/build_options.h"

#include <charconv>
#include <cmath>

namespace BRIVO {

BuildOptions& BuildOptions::Define(std::string_view name) {
    return Append(" -D").Append(name);
}

BuildOptions& BuildOptions::Define(std::string_view name, std::string_view value) {
    return Define(name).Append("=").Append(value);
}

BuildOptions& BuildOptions::Define(std::string_view name, f32 value) {
    // The usual spellings, "nan" and "inf", would not compile.
    if (std::isnan(value)) return Define(name, "NAN");
    if (std::isinf(value)) return Define(name, value < 0 ? "-INFINITY" : "INFINITY");
    constexpr int SignificantDigits = 6;
    char text[16];
    const char* end =
        std::to_chars(text, std::end(text), value, std::chars_format::general, SignificantDigits).ptr;
    return Define(name, std::string_view(text, end - text));
}

BuildOptions& BuildOptions::Append(std::string_view text) {
    text_ += text;
    return *this;
}

std::string BuildSubgroupUnitTypeOptions(u32 subGroupSize, TensorDataType type) {
    return BuildOptions()
        .Define("SUB_GROUP_SIZE", subGroupSize)
        .Define("UNIT_TYPE", KernelFloatType(type))
        .Text();
}

}  // namespace BRIVO
