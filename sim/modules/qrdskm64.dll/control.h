#pragma once

#include "sim/modules/memory_layout_control.h"

namespace layout {

extern sim::MemoryLayoutControl control;

// Whether a test has chosen this call to fail. Every call that can fail asks this first. Throws if the test
// has chosen an exception.
bool IsMadeToFail();

template <class Append>
void Record(Append&& append) {
    if (!control.records) return;
    std::lock_guard lock(control.mutex);
    append(control.log);
}

}  // namespace layout
