#pragma once

#include "ddi/state_objects.h"

namespace BRIVO {

struct Device;

// What the driver needs for the handle of a grown state object.
inline constexpr std::size_t GrownStateObjectBytes = 32;

void CreateStateObject(Device& device, const ddi::StateObjectDescription* description, HandleRecord* handle,
                       u64 runtimeHandle);
void AddToStateObject(Device& device, const ddi::AddToStateObjectArguments* arguments, HandleRecord* handle,
                      u64 runtimeHandle);

// The driver has neither identifiers of shaders nor sizes of their stacks.
inline u64 AnswerNothingOfStateObject(HandleRecord*) noexcept {
    return 0;
}

}  // namespace BRIVO
