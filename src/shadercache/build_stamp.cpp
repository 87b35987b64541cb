#include "shadercache/build_stamp.h"

#include <string_view>

namespace ShaderCache {

namespace {

constexpr BuildStamp StampOf(std::string_view date, std::string_view time) {
    BuildStamp stamp = {};
    std::size_t length = 0;
    const auto append = [&](std::string_view part) {
        for (const char c : part) stamp[length++] = c;
    };
    append(date.substr(0, 3));  // "Mar  3 2023"
    append(date.substr(4, 2));
    append(date.substr(7, 4));
    append(time.substr(0, 2));  // "09:58:09"
    append(time.substr(3, 2));
    append(time.substr(6, 2));
    return stamp;
}
static_assert(std::string_view(StampOf("Mar  3 2023", "09:58:09").data(), 15) == "Mar 32023095809");

}  // namespace

// The build compiles this file anew whenever another source of the driver has changed.
constexpr BuildStamp ThisBuild = StampOf(__DATE__, __TIME__);

}  // namespace ShaderCache
