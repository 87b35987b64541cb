#include "ml/convolution/description.h"

// NCHW input always works. NHWC input is preferred where one of the fast kernels is likely to take it: the
// tests here are short forms of those by which creation chooses the kernel.

namespace BRIVO {

namespace {

using namespace Axis;
using namespace Spatial;

bool HasSquareFilter(const ConvolutionQueryDesc& convolution, u64 side) {
    return convolution.FilterDesc.Size[Height] == side && convolution.FilterDesc.Size[Width] == side;
}

// One group, and a window without holes that moves pixel by pixel.
bool IsDense(const ConvolutionAttributes& attributes) {
    return attributes.GroupCount == 1 && attributes.Stride[Y] == 1 && attributes.Stride[X] == 1 &&
           attributes.Dilation[Y] == 1 && attributes.Dilation[X] == 1;
}

bool DoChannelsSuitWinograd(u64 inputs, u64 outputs) {
    constexpr u64 Block = 16, LargestRatio = 4;
    constexpr u64 LargestSide =
        16384;  // of the transformed filter: 8 values for each input, 3 for each output
    return inputs % Block == 0 && outputs % Block == 0 && inputs <= LargestSide / 8 &&
           outputs <= LargestSide / 3 && inputs / outputs < LargestRatio && outputs / inputs < LargestRatio;
}

bool SuitsWinograd(const ConvolutionQueryDesc& convolution) {
    constexpr u64 ManyChannels = 64, SmallestImage = 14;
    const auto& [input, filter, bias, output, attributes] = convolution;
    const u64 inputs = input.Size[Channel], outputs = output.Size[Channel];
    const u64 height = input.Size[Height], width = input.Size[Width];
    const bool isPadded = attributes.StartPadding[Y] != 0 || attributes.StartPadding[X] != 0 ||
                          attributes.EndPadding[Y] != 0 || attributes.EndPadding[X] != 0;
    if (attributes.Precision != TensorDataType::Float32 || !IsDense(attributes)) return false;
    if (!HasSquareFilter(convolution, 3) || !isPadded || !DoChannelsSuitWinograd(inputs, outputs))
        return false;
    if (height < SmallestImage && width < SmallestImage) return false;
    if (height != width && std::min(inputs, outputs) <= ManyChannels) return false;
    if (attributes.Activation.IsPresent() && MapActivationToKernelCode(attributes.Activation.Code()) == 0)
        return false;
    return attributes.OutputPadding[Height] == 0 && attributes.OutputPadding[Width] == 0 &&
           !TensorHasStrides(output) && !(bias.IsPresent() && TensorHasStrides(bias));
}

bool SuitsPlugin(const ConvolutionQueryDesc& convolution) {
    constexpr u64 LargeImage = 226;
    const PerDimension& size = convolution.InputDesc.Size;
    const bool isHalf = convolution.Attributes.Precision == TensorDataType::Float16;
    if (isHalf && size[Height] >= LargeImage && size[Width] >= LargeImage) return false;
    if (HasSquareFilter(convolution, 5) && convolution.Attributes.GroupCount == 1) return false;
    return !HasSquareFilter(convolution, 9);
}

// On small images other kernels are faster.
bool IsLargeEnoughForKz(const ConvolutionQueryDesc& convolution) {
    const PerDimension& size = convolution.InputDesc.Size;
    const auto isWithin = [&](u64 height, u64 width) {
        return size[Height] <= height && size[Width] <= width;
    };
    if (size[Batch] == 0) return true;
    if (size[Batch] > 1) {
        return !isWithin(256, 256) &&
               !(HasSquareFilter(convolution, 3) && IsConvPaddingZero(convolution.Attributes));
    }
    const bool hasFewChannels = size[Channel] <= 32 && convolution.OutputDesc.Size[Channel] <= 32;
    return !isWithin(56, 56) && !(hasFewChannels && isWithin(112, 160));
}

bool SuitsKz(const ConvolutionQueryDesc& convolution) {
    constexpr u64 Block = 16;
    const auto& [input, filter, bias, output, attributes] = convolution;
    const bool isPointwise = HasSquareFilter(convolution, 1) && IsConvPaddingZero(attributes);
    return attributes.Precision == TensorDataType::Float16 && IsDense(attributes) &&
           filter.Flags != TensorFlags::None && input.Flags == TensorFlags::None &&
           output.Flags == TensorFlags::None && (isPointwise || HasSquareFilter(convolution, 3)) &&
           filter.Size[Batch] % Block == 0 && filter.Size[Channel] % Block == 0 &&
           (!attributes.Activation.IsPresent() || attributes.Activation.Code() == ActivationFunction::Relu) &&
           IsLargeEnoughForKz(convolution);
}

class ConvolutionLayoutRules {
  public:
    using Description = ConvolutionQueryDesc;
    static constexpr auto Validate = ValidateConvolutionMetaCommand;

    ConvolutionLayoutRules(const Description& convolution, const MlHardware& hardware)
        : convolution_(convolution),
          hasWinograd_(hardware.HasModernRenderCore() && SuitsWinograd(convolution)),
          hasPackedKernel_((hardware.IsPluginFamily() && SuitsPlugin(convolution)) ||
                           (IsKzConvolutionPlatform(hardware) && SuitsKz(convolution))) {}

    LayoutSupport Judge(const LayoutCandidate<4>& candidate, RequirementsOfTensors<4>& tensors, bool) const {
        const bool isInputNhwc = candidate[Input] == TensorLayout::Nhwc;
        AlignInputRows(tensors[Input], isInputNhwc);
        if (hasPackedKernel_ && !hasWinograd_) {
            tensors[Filter].SetStrides(StrideRule::Packed);
            if (isInputNhwc) tensors[Input].SetStrides(StrideRule::Packed);
        }
        if (isInputNhwc) tensors[Bias].SetStrides(StrideRule::Packed);
        if (candidate[Output] == TensorLayout::Nhwc && (hasWinograd_ || hasPackedKernel_))
            tensors[Output].SetStrides(StrideRule::Packed);
        return SupportOf(candidate[Input], candidate[Output]);
    }

  private:
    enum Tensor { Input, Filter, Bias, Output };

    LayoutSupport SupportOf(TensorLayout input, TensorLayout output) const {
        using enum TensorLayout;
        if (output != Nchw && output != Nhwc) return LayoutSupport::None;
        if (input == Nchw) return SupportIf(convolution_.Attributes.GroupCount == 1);
        const bool isFast = input == Nhwc && (hasWinograd_ || (hasPackedKernel_ && output == Nhwc));
        return isFast ? LayoutSupport::LayoutPreferred : LayoutSupport::None;
    }

    // Each row of an NCHW input, and each pixel of an NHWC one, begins on a 32-bit word.
    void AlignInputRows(TensorLayoutRequirements& input, bool isNhwc) const {
        const PerDimension& size = convolution_.InputDesc.Size;
        input.StrideAlignment[isNhwc ? Width : Height] =
            sizeof(u32) / TensorDataTypeSize(convolution_.InputDesc.DataType);
        input.PhysicalSizeInElements = size[Batch] * size[Channel] * size[Height] *
                                       base::AlignUp(size[Width], input.StrideAlignment[Height]);
    }

    const Description& convolution_;
    const bool hasWinograd_;
    const bool hasPackedKernel_;  // the plug-in's or a KZ kernel, which take no strides
};

}  // namespace

HRESULT QueryConvolutionLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<ConvolutionLayoutRules>(data, hardware);
}

}  // namespace BRIVO
