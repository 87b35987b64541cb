#pragma once

#include "ddi/state_objects.h"
#include "ddi/version.h"

namespace BRIVO {

// The object behind the handle of a state object. The video module implements everything else about it.
struct StateObjectRecord {
    u32 type;
    u64 descriptionHash;
};

// Both hash what the pointers refer to, so equal descriptions have equal hashes at any address.
u64 HashStateObjectDesc(const ddi::StateObjectDescription& description, ddi::DdiVersion version);
u64 HashAddToStateObjectDesc(const ddi::AddToStateObjectArguments& arguments, ddi::DdiVersion version);

}  // namespace BRIVO
