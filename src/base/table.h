#pragma once

#include <algorithm>

#include "base/types.h"

namespace base {

// Returns the table's entry for a number from outside the driver. Numbers past the end count as 0.
template <class T, std::size_t Count>
constexpr T Translate(const T (&table)[Count], u32 number) {
    return table[number < Count ? number : 0];
}

template <class Range, class T>
constexpr bool Contains(const Range& range, const T& value) {
    return std::ranges::find(range, value) != std::ranges::end(range);
}

}  // namespace base
