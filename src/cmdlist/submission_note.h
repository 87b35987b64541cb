#pragma once

#include <atomic>
#include <memory>

#include "base/types.h"

namespace BRIVO {

// Marks work of a list that later lists need not repeat: `value` is stored in `place` once the list has been
// submitted. `place` is shared, as the list may outlive the object that added the note.
struct SubmissionNote {
    std::shared_ptr<std::atomic<u32>> place;
    u32 value;
    bool operator==(const SubmissionNote&) const = default;
};

}  // namespace BRIVO
