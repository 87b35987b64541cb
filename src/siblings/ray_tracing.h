#pragma once

#include "base/types.h"

// What the ray-tracing library needs from its host.

namespace KRT::UMDInterface {

// Allocates buffers that the GPU fills with debugging data.
class IDebugBufferAllocator {
  public:
    virtual bool Allocate(u64* handle, u64* gpuAddress, u64* cpuAddress, u64 size) = 0;
    virtual void Free(u64 handle) = 0;

  protected:
    ~IDebugBufferAllocator() = default;
};

}  // namespace KRT::UMDInterface
