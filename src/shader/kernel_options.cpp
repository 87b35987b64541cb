#include "shader/kernel_options.h"

#include <algorithm>
#include <charconv>
#include <initializer_list>

#include "base/failure.h"
#include "base/table.h"

namespace BRIVO {

namespace {

// From this platform code on, no option names the GPU: the module was told of it when it was opened.
constexpr u32 FirstWithoutTarget = 1270;

const struct {
    std::initializer_list<u32> platformCodes;
    const char* option;
} Targets[] = {
    {{18, 19, 20, 22, 23, 24}, " -mcpu=ZUV "},
    {{27, 29, 30, 31}, " -mcpu=WOFTA "},
    {{33, 34, 35, 36, 37, 38, 1210}, " -mcpu=PRESK "},
};

}  // namespace

i32 ParseIntegerOption(std::string_view name, std::string_view options) {
    const std::size_t found = options.find(name);
    if (found == options.npos) return 0;
    std::string_view number = options.substr(found + name.size());
    number.remove_prefix(std::min(number.find_first_not_of(" \t\n\v\f\r"), number.size()));
    if (number.starts_with('+') && !number.starts_with("+-")) number.remove_prefix(1);
    i32 value = 0;
    if (std::from_chars(number.data(), number.data() + number.size(), value).ec != std::errc{})
        throw Exception(E_INVALIDARG);
    return value;
}

void AppendCrossCompileOptions(u32 platformCode, std::string& options) {
    const auto* target = std::ranges::find_if(
        Targets, [&](const auto& each) { return base::Contains(each.platformCodes, platformCode); });
    const bool hasTarget = target != std::end(Targets);
    if (!hasTarget && platformCode < FirstWithoutTarget) throw Exception(DXGI_ERROR_UNSUPPORTED);
    options += " -kzc -I . -I .\\include\\kz ";
    if (hasTarget) options += target->option;
}

bool HasCrossCompileOptions(std::string_view options) {
    return options.find("-kzc") != options.npos;
}

}  // namespace BRIVO
