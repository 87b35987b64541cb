#pragma once

#include "ml/description.h"
#include "ml/hardware.h"

namespace BRIVO {

// The creation structure as the application passed it, not validated yet.
struct CreationRequest {
    const void* parameters;
    std::size_t size;
    bool isLegacy;  // for the operator's first GUID, whose structure has an older form
    MlHardware hardware;

    template <class Description>
    Description Read() const {
        Description description;
        CopyTo(&description, PackedSize<Description>(), sizeof description);
        return description;
    }

  private:
    // Also clears the padding after the last field.
    void CopyTo(void* description, std::size_t packedBytes, std::size_t wholeBytes) const;
};

}  // namespace BRIVO
