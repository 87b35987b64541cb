#pragma once

#include "ddi/state_objects.h"

namespace BRIVO {

struct Device;

// The size of the driver's private memory for a state object that AddToStateObject creates.
inline constexpr std::size_t GrownStateObjectBytes = 32;

void CreateStateObject(Device& device, const ddi::StateObjectDescription* description, HandleRecord* handle,
                       u64 runtimeHandle);
void AddToStateObject(Device& device, const ddi::AddToStateObjectArguments* arguments, HandleRecord* handle,
                      u64 runtimeHandle);

// Returns 0: the driver has neither identifiers of shaders nor sizes of their stacks.
inline u64 ReturnZeroForStateObject(HandleRecord*) noexcept {
    return 0;
}

}  // namespace BRIVO
