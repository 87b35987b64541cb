#include "ml/pooling/description.h"

namespace BRIVO {

namespace {

using enum TensorLayout;

// The rules of both creation and the query.
template <class Tensor>
bool IsSupportedAtAll(const PoolingDesc<Tensor>& pooling) {
    return HasUniformTensors(pooling) && !AnyTensor(pooling.Tensors(), [](const Tensor& tensor) {
               return HasRefusedStrides(tensor) || tensor.IsManaged();
           });
}

struct PoolingLayoutRules {
    using Description = PoolingQueryDesc;

    const Description& pooling;
    const MlHardware& hardware;

    static HRESULT Validate(const Description& pooling, const MlHardware&) {
        return SupportedIf(IsSupportedAtAll(pooling));
    }
    LayoutSupport Judge(const LayoutCandidate<2>& candidate, RequirementsOfTensors<2>& tensors,
                        bool isFirst) const {
        const auto [input, output] = candidate;
        const bool isForPlugin = hardware.IsPluginFamily() && input == Nhwc && output == Nhwc;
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
    return SupportedIf(IsSupportedAtAll(pooling) && AllTensors(pooling.Tensors(), IsTensorAddressable) &&
                       (layout == Nchw || (layout == Nhwc && hardware.IsPluginFamily())));
}

HRESULT QueryPoolingLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<PoolingLayoutRules>(data, hardware);
}

}  // namespace BRIVO
