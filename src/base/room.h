#pragma once

#include <vector>

namespace base {

// Lets one more element be added without a failure. `reserve` alone makes room for just that one, and so
// copies the whole vector each time.
template <class T>
void MakeRoomForOne(std::vector<T>& elements) {
    if (elements.size() == elements.capacity()) elements.reserve(2 * elements.size() + 1);
}

}  // namespace base
