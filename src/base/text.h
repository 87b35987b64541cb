#pragma once

#include <string>
#include <string_view>

namespace base {

// Only the letters A to Z change, whatever the locale.
inline std::string Lower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower) {
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    }
    return lower;
}

}  // namespace base
