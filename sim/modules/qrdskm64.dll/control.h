#pragma once

#include "sim/modules/memory_layout_control.h"

namespace layout {

extern sim::MemoryLayoutControl control;

// Every call that can fail checks this first. Throws if a test has asked for an exception.
bool IsMadeToFail();

template <class Append>
void Record(Append&& append) {
    if (!control.records) return;
    std::lock_guard lock(control.mutex);
    append(control.log);
}

}  // namespace layout
