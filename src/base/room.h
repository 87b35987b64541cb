#pragma once

#include <vector>

namespace base {

// Makes room for one more element, so that adding it cannot fail. The capacity doubles: `reserve(size() + 1)`
// alone would copy the whole vector each time.
template <class T>
void MakeRoomForOne(std::vector<T>& elements) {
    if (elements.size() == elements.capacity()) elements.reserve(2 * elements.size() + 1);
}

}  // namespace base
