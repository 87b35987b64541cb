#pragma once

#include "base/bytes.h"
#include "base/handle.h"
#include "pipeline/element_layout.h"
#include "pipeline/fixed_states.h"

namespace BRIVO {

struct Device;

// Creates a blend, rasterizer or depth-stencil state. The descriptions of older interfaces end after `Bytes`.
template <class State, std::size_t Bytes = sizeof(typename State::Description)>
void CreateFixedState(Device&, const void* description, HandleRecord* handle) {
    *Require(handle) = {};
    CreateThroughRecord<State>(handle,
                               base::LoadFirst<typename State::Description>(Require(description), Bytes));
}

void CreateElementLayout(Device& device, const ddi::CreateElementLayoutArguments* arguments,
                         HandleRecord* handle);

}  // namespace BRIVO
