#pragma once

#include <map>
#include <optional>

#include "ddi/indirect.h"
#include "pipeline/internal_kernel.h"

namespace BRIVO {

struct ArgumentLayout;

// How the argument records of indirect commands are laid out, and the kernels that turn such records into GPU
// commands. Never changes after construction.
class CommandSignature {
  public:
    CommandSignature(Device& device, const ddi::CommandSignatureDescription& description);

    enum Variant : u32 {
        General,
        SwappedDispatch,  // for pipeline states that swap the group counts of X and Y
        VertexAndPixel,   // passes changed root arguments to these two stages only
        VariantCount
    };
    struct PatchKernel {
        InternalKernel kernel;
        u32 templateSize;  // in bytes: the commands for one record
    };
    // False for unneeded variants, for signatures without arguments, and for mesh and ray dispatches.
    bool HasKernel(Variant variant = General) const { return patchKernels_[variant].has_value(); }
    const PatchKernel& KernelOf(Variant variant) const { return *patchKernels_[variant]; }
    const InternalBuffer& DescriptorMemory() const { return descriptors_->Block(); }

    // The index of the first patch of the root descriptor at `rootOffset`, or RunTimeParameters::NoPatch.
    u32 LookupRootPatchIndex(u32 rootOffset) const;

    const u32 byteStride;
    bool isSimple = true;      // all arguments are draws or compute dispatches
    bool firstIsDraw = false;  // the first argument is a non-indexed draw
    bool hasDrawIndexed = false;
    bool hasDispatch = false;
    bool hasRootArguments = false;
    bool hasIndexBufferView = false;
    u32 vertexBufferSlots = 0;  // a bit for each slot that the records change
    u32 rootArgumentSize = 0;

  private:
    void Classify(const ArgumentLayout& layout);
    void BuildKernels(Device& device, const ArgumentLayout& layout);

    GpuPool descriptorPool_;
    std::optional<PooledLinearBuffer> descriptors_;
    std::optional<PatchKernel> patchKernels_[VariantCount];
    std::map<u32, u32> rootDescriptorIndex_;  // the same in all variants
};

}  // namespace BRIVO
