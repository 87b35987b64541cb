#pragma once

#include "ml/description.h"
#include "ml/hardware.h"

namespace BRIVO {

// The creation structure as the application handed it over: nothing in it has been looked at.
struct CreationRequest {
    const void* parameters;
    std::size_t size;
    bool isLegacy;  // it came with the operator's first GUID, and has that one's form
    MlHardware hardware;

    template <class Description>
    Description Read() const {
        if (IsTooSmall(size, PackedSize<Description>())) throw Exception(E_INVALIDARG);
        return ReadDescription<Description>(Require(parameters));
    }
};

}  // namespace BRIVO
