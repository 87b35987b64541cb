#pragma once

#include <atomic>
#include <memory>

#include "base/types.h"

namespace BRIVO {

// For work of a list that others need not do again: `place` gets the value once the list has been submitted.
// It outlives whoever left the note.
struct SubmissionNote {
    std::shared_ptr<std::atomic<u32>> place;
    u32 value;
    bool operator==(const SubmissionNote&) const = default;
};

}  // namespace BRIVO
