#pragma once

#include <optional>
#include <vector>

#include "ml/convolution/record.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"

// Builds the kernels for each way to compute a convolution, with everything that is needed to run them.

namespace BRIVO {

// A kernel with everything that its dispatch needs except the surfaces.
struct ConvolutionPass {
    MlKernel kernel;
    ThreadGroups groups;
    std::vector<u32> constants;

    bool Exists() const { return kernel.IsBuilt(); }
};

// What a main kernel uses a buffer for.
enum class ConvSurface : u8 {
    Input,
    Filter,
    Bias,        // left out if the convolution has none
    BiasOrNull,  // passed even if the convolution has none
    Output,
    Setup,  // what the setup pass has written; left out without such a pass
};

struct ConvolutionKernels {
    ConvMemoryLayout memory;
    ConvolutionPass main;
    std::vector<ConvSurface> surfaces;  // of the main kernel

    // The helpers, of which each variant has only some:
    ConvolutionPass weightReorder;   // writes a reordered copy of the filter
    ConvolutionPass inputTransform;  // writes the padded or expanded input into the temporary resource
    ConvolutionPass setup;           // at initialization, writes the mask or Winograd's parameters
};

// Chooses the variant and builds it. Throws DXGI_ERROR_UNSUPPORTED if no variant supports the convolution.
ConvolutionKernels BuildConvMetaCommandKernel(Device& device, const ConvolutionRecord& record,
                                              const MlHardware& hardware);

ConvolutionKernels BuildGemmLikeConvVariant(Device& device, const ConvolutionRecord& record);
// Returns nothing if the plug-in is not there, or has no kernels that can be used.
std::optional<ConvolutionKernels> BuildPluginConvVariant(Device& device, const ConvolutionRecord& record);

}  // namespace BRIVO
