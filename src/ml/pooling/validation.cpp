#include "ml/pooling/description.h"

#include <limits>

namespace BRIVO {

namespace {

using enum TensorLayout;

// Kernels compute the positions of a window's cells in 32-bit integers. A window may lie anywhere, also
// outside the image.
bool AreWindowsAddressable(const PoolingAttributes& attributes, std::size_t spatial, u64 count) {
    constexpr u64 Max = std::numeric_limits<i32>::max();
    return attributes.WindowSize[spatial] != 0 &&
           std::max({attributes.WindowSize[spatial], attributes.Stride[spatial],
                     attributes.StartPadding[spatial], attributes.EndPadding[spatial],
                     ReachOfWindows(attributes, spatial, count)}) <= Max;
}

bool DoPoolingSizesAgree(const PerDimension& input, const PerDimension& output,
                         const PoolingAttributes& attributes) {
    return input[Axis::Batch] == output[Axis::Batch] && input[Axis::Channel] == output[Axis::Channel] &&
           AreWindowsAddressable(attributes, Spatial::Y, output[Axis::Height]) &&
           AreWindowsAddressable(attributes, Spatial::X, output[Axis::Width]);
}

// Checks the rules that creation and the query share.
template <class Tensor>
bool IsSupportedAtAll(const PoolingDesc<Tensor>& pooling) {
    const auto isRefused = [](const Tensor& tensor) {
        return HasRefusedStrides(tensor) || tensor.IsManaged() || IsEmptyTensor(tensor) ||
               !IsTensorAddressable(tensor);
    };
    return HasUniformTensors(pooling) && !AnyTensor(pooling.Tensors(), isRefused) &&
           pooling.Attributes.Function <= PoolingFunction::Maximum &&
           DoPoolingSizesAgree(pooling.InputDesc.Size, pooling.OutputDesc.Size, pooling.Attributes);
}

struct PoolingLayoutRules {
    using Description = PoolingQueryDesc;

    const Description& pooling;
    const MlHardware& hardware;

    static HRESULT Validate(const Description& pooling, const MlHardware&) {
        return SupportedIf(IsSupportedAtAll(pooling));
    }
    LayoutSupport Evaluate(const LayoutCandidate<2>& candidate, RequirementsOfTensors<2>& tensors,
                           bool isFirst) const {
        const auto [input, output] = candidate;
        const bool isForPlugin = hardware.IsPluginPlatform() && input == Nhwc && output == Nhwc;
        if (input != Nchw && !isForPlugin) return LayoutSupport::None;
        for (std::size_t i = 0; i < tensors.size(); ++i) {
            if (candidate[i] == Nhwc) tensors[i].SetStrides(StrideRule::Packed);
        }
        return isFirst || isForPlugin ? LayoutSupport::LayoutPreferred : LayoutSupport::LayoutSupported;
    }
};

}  // namespace

HRESULT ValidatePoolingDesc(const PoolingCreateDesc& pooling, const MlHardware& hardware) {
    const TensorLayout layout = GetTensorLayout(pooling.InputDesc);
    return SupportedIf(IsSupportedAtAll(pooling) &&
                       (layout == Nchw || (layout == Nhwc && hardware.IsPluginPlatform())));
}

HRESULT QueryPoolingLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<PoolingLayoutRules>(data, hardware);
}

}  // namespace BRIVO
