#pragma once

#include "ml/kernels/ml_kernel.h"

namespace BRIVO {

// The buffers of a dispatch whose kernel has optional ones.
class SurfaceList {
  public:
    SurfaceList& Add(u32 surface) {
        surfaces_[count_++] = surface;
        return *this;
    }
    SurfaceList& AddIf(bool isTaken, u32 surface) { return isTaken ? Add(surface) : *this; }

    std::span<const u32> All() const { return {surfaces_.data(), count_}; }

  private:
    std::array<u32, MlKernel::MostSurfaces> surfaces_{};
    u32 count_ = 0;
};

}  // namespace BRIVO
