#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace base {

// Only the letters A to Z change, whatever the locale.
constexpr char LowerLetter(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

inline std::string Lower(std::string_view text) {
    std::string lower(text);
    for (char& c : lower) c = LowerLetter(c);
    return lower;
}

inline bool SameInAnyCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, LowerLetter, LowerLetter);
}

}  // namespace base
