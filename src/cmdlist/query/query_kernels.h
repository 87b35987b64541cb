#pragma once

#include <mutex>
#include <optional>

#include "cmdlist/query/query_layout.h"
#include "gpu/arena.h"
#include "pipeline/internal_kernel.h"

namespace BRIVO {

class CommandList;

// The kernels of one device that resolve occlusion queries and timestamps. Each is compiled when a list first
// needs it; after a failure the next list tries again.
class QueryResolveKernelSet {
  public:
    // Returns a kernel, which lives as long as the set. Includes its memory in `residency`.
    const InternalKernel& PrepareQueryResolvePackage(Device& device, QueryKind kind,
                                                     ResidencyValue& residency);

  private:
    void Build(Device& device, std::span<const u32> code, std::optional<InternalKernel>& kernel);

    std::mutex mutex_;
    std::optional<GpuPool> descriptorPool_;
    std::optional<PooledLinearBuffer> descriptors_;
    std::optional<InternalKernel> occlusion_, timestamp_;
};

// Runs the kernel in the selected buffer, and then selects the previous pipeline again. The next dispatch
// loads its own state again.
void RecordQueryResolveKernel(CommandList& list, QueryKind kind, const QueryRange& range);

}  // namespace BRIVO
