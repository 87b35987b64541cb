#pragma once

#include <limits>

#include "ml/description.h"

namespace BRIVO {

// Lays out an operator's persistent resource, piece after piece. Offsets and the size that the application is
// told come from the same object, so they cannot disagree.
class PersistentLayout {
  public:
    static constexpr u64 Alignment = 64;

    // Returns the offset of the piece, in elements of that type. Throws DXGI_ERROR_UNSUPPORTED if the
    // resource would reach 4 GiB.
    u32 Reserve(u64 bytes, TensorDataType type) {
        const u64 offset = bytes_;
        bytes_ += base::AlignUp(bytes, Alignment);
        RefuseUnless(bytes_ <= std::numeric_limits<u32>::max());
        return static_cast<u32>(offset / TensorDataTypeSize(type));
    }
    u64 Bytes() const { return bytes_; }

  private:
    u64 bytes_ = 0;
};

}  // namespace BRIVO
