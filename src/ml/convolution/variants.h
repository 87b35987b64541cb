#pragma once

#include <optional>
#include <vector>

#include "ml/convolution/record.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"

// Each way to compute a convolution builds its kernels here, and says how they are run.

namespace BRIVO {

// A kernel with all that its dispatch needs but the surfaces.
struct ConvolutionPass {
    MlKernel kernel;
    ThreadGroups groups;
    std::vector<u32> constants;

    bool Exists() const { return kernel.IsBuilt(); }
};

// What a main kernel takes its buffers for.
enum class ConvSurface : u8 {
    Input,
    Filter,
    Bias,        // left out when there is none
    BiasOrNull,  // has its place even then
    Output,
    Setup,  // what that pass has written; left out without one
};

struct ConvolutionKernels {
    ConvMemoryLayout memory;
    ConvolutionPass main;
    std::vector<ConvSurface> surfaces;  // of the main kernel

    // Those of the variant's helpers that exist:
    ConvolutionPass weightReorder;   // from the filter to where it is kept
    ConvolutionPass inputTransform;  // from the input to the temporary resource: padding or expand2col
    ConvolutionPass setup;           // into the persistent resource, once: the mask or Winograd's parameters
};

// Chooses the variant and builds it. Throws DXGI_ERROR_UNSUPPORTED when none takes the convolution.
ConvolutionKernels BuildConvMetaCommandKernel(Device& device, const ConvolutionRecord& record,
                                              const MlHardware& hardware);

ConvolutionKernels BuildGemmLikeConvVariant(Device& device, const ConvolutionRecord& record);
// Nothing when the plug-in is not there, or has no kernels that can be used.
std::optional<ConvolutionKernels> BuildPluginConvVariant(Device& device, const ConvolutionRecord& record);

}  // namespace BRIVO
