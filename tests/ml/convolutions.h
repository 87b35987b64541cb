#pragma once

#include "tests/ml/descriptions.h"
#include "tests/ml/operator_test.h"

namespace ml_test {

// The properties of a convolution, from which DescribeLayer makes a description. Pairs are {y, x}.
struct Layer {
    using Pair = std::array<u64, 2>;

    Index input = {1, 3, 8, 8};
    u64 filters = 4;
    Pair window = {3, 3};
    Pair start = {1, 1};  // the padding before the image; `end` is that after it
    Pair end = start;
    Pair stride = {1, 1};
    Pair dilation = {1, 1};
    u64 groups = 1;
    TensorDataType type = Float;
    TensorLayout layout = Nchw;
    TensorLayout outputLayout = layout;
    TensorLayout filterLayout = Nchw;
    TensorFlags filter = TensorFlags::None;
    std::optional<TensorFlags> bias = {};
    MetaCommandOptionalActivation activation = NoActivation;
    u64 gap = 0;  // see Packed
};
// The output has an element for every window that fits.
ConvolutionCreateDesc DescribeLayer(const Layer& layer);

struct GpuPlatform {
    u32 platformCode;
    u32 productFamily = 15;
};

class ConvolutionFixture : public OperatorTest {
  protected:
    void RestartOn(GpuPlatform platform);

    // What the driver has done for a convolution.
    struct Outcome {
        // The thread groups of each dispatch, as in "4x32x9 1800 | 2x14x4"; the bar is a flush.
        std::string initialization, firstExecution, secondExecution;
        u64 persistentBytes, temporaryBytes;
        std::vector<std::string> texts, options;  // of each compiled kernel, the main one first
    };
    // Executes the convolution twice, each time with a temporary resource full of NaNs, and compares the
    // output with the reference.
    Outcome ExpectRightConvolution(const ConvolutionCreateDesc& convolution, bool isLegacy = false);
    Range weights;
    std::string Trace(Operation& operation, void (Operation::*record)(const sim::CommandList&));
};

}  // namespace ml_test
