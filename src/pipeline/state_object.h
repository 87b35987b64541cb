#pragma once

#include "ddi/state_objects.h"
#include "ddi/version.h"

namespace BRIVO {

// The object behind the handle of a state object. All that such an object does is the video module's work.
struct StateObjectRecord {
    u32 type;
    u64 descriptionHash;
};

// Both follow every pointer: equal descriptions have equal hashes wherever they lie.
u64 HashStateObjectDesc(const ddi::StateObjectDescription& description, ddi::DdiVersion version);
u64 HashAddToStateObjectDesc(const ddi::AddToStateObjectArguments& arguments, ddi::DdiVersion version);

}  // namespace BRIVO
