#pragma once

#include "ml/kernels/ml_kernel.h"

namespace BRIVO {

// Collects the surfaces of a dispatch, for kernels that take some buffers only if the operator has them.
class SurfaceList {
  public:
    SurfaceList& Add(u32 surface) {
        surfaces_[count_++] = surface;
        return *this;
    }
    SurfaceList& AddIf(bool isTaken, u32 surface) { return isTaken ? Add(surface) : *this; }

    std::span<const u32> All() const { return {surfaces_.data(), count_}; }

  private:
    std::array<u32, MlKernel::MaxSurfaces> surfaces_{};
    u32 count_ = 0;
};

}  // namespace BRIVO
