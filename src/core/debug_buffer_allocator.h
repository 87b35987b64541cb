#pragma once

#include "core/tool_buffers.h"
#include "siblings/ray_tracing.h"

namespace BRIVO {

class KRTDebugBufferAllocator final : public KRT::UMDInterface::IDebugBufferAllocator {
  public:
    explicit KRTDebugBufferAllocator(GpuPool& pool) : buffers_(pool) {}

    // Throws E_OUTOFMEMORY.
    bool Allocate(u64* handle, u64* gpuAddress, u64* cpuAddress, u64 size) override;
    // Ignores handles that Allocate has not returned.
    void Free(u64 handle) override;

  private:
    ToolBuffers buffers_;
};

}  // namespace BRIVO
