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
        Description description;
        CopyTo(&description, PackedSize<Description>(), sizeof description);
        return description;
    }

  private:
    // The padding behind the last field becomes zeros: descriptions are hashed whole.
    void CopyTo(void* description, std::size_t packedBytes, std::size_t wholeBytes) const;
};

}  // namespace BRIVO
