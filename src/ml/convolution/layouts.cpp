#include "ml/convolution/description.h"
#include "ml/convolution/suitability.h"

// NCHW input is supported for every convolution without groups. NHWC input is supported, and preferred, only
// if one of the fast kernels is likely to take it.

namespace BRIVO {

namespace {

using namespace Axis;

class ConvolutionLayoutRules {
  public:
    using Description = ConvolutionQueryDesc;
    static constexpr auto Validate = ValidateConvolutionMetaCommand;

    ConvolutionLayoutRules(const Description& convolution, const MlHardware& hardware)
        : convolution_(convolution),
          hasWinograd_(hardware.IsModernFamily() && SuitsWinograd(convolution) &&
                       !TensorHasStrides(convolution.OutputDesc) &&
                       !(convolution.BiasDesc.IsPresent() && TensorHasStrides(convolution.BiasDesc))),
          hasPackedKernel_((hardware.IsPluginPlatform() && SuitsPlugin(convolution)) ||
                           (IsKzConvolutionPlatform(hardware) && SuitsKz(convolution))) {}

    LayoutSupport Evaluate(const LayoutCandidate<4>& candidate, RequirementsOfTensors<4>& tensors,
                           bool) const {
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

    // Requires that each row of an NCHW input, or each pixel of an NHWC one, begins on a 32-bit word.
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
