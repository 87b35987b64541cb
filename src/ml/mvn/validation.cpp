#include "ml/mvn/description.h"

namespace BRIVO {

namespace {

bool ValidateMvnAttributes(const MvnAttributes& attributes) {
    return attributes.CrossChannel != 1 && IsActivationSupported(attributes.Activation);
}

// The scale and the bias repeat along their dimensions of size 1.
template <class Tensor>
bool DoMvnSizesAgree(const MvnDesc<Tensor>& mvn) {
    return AllTensors(mvn.Tensors(), [&](const Tensor& tensor) {
        const bool mayRepeat = &tensor == &mvn.ScaleDesc || &tensor == &mvn.BiasDesc;
        for (std::size_t i = 0; i < OperatorDimensions; ++i) {
            if (tensor.Size[i] != mvn.InputDesc.Size[i] && !(mayRepeat && tensor.Size[i] == 1)) return false;
        }
        return true;
    });
}

// Checks the rules that creation and the query share.
template <class Tensor>
bool IsSupportedAtAll(const MvnDesc<Tensor>& mvn, const MlHardware& hardware) {
    const auto isRefused = [](const Tensor& tensor) {
        return IsEmptyTensor(tensor) || HasRefusedStrides(tensor) || !IsTensorAddressable(tensor);
    };
    return hardware.HasMvn() && ValidateMvnAttributes(mvn.Attributes) && HasUniformTensors(mvn) &&
           !AnyTensor(mvn.Tensors(), isRefused) && !mvn.InputDesc.IsManaged() &&
           !mvn.OutputDesc.IsManaged() && DoMvnSizesAgree(mvn);
}

struct MvnLayoutRules {
    using Description = MvnQueryDesc;
    static constexpr auto Validate = ValidateMvnMetaCommand;

    const Description& mvn;
    const MlHardware& hardware;

    LayoutSupport Evaluate(const LayoutCandidate<4>& candidate, RequirementsOfTensors<4>&, bool) const {
        return SupportIf(IsAllNchw(candidate, mvn.Tensors()));
    }
};

}  // namespace

HRESULT ValidateMvnDesc(const MvnCreateDesc& mvn, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(mvn, hardware) && AllTensors(mvn.Tensors(), IsNchw));
}

HRESULT ValidateMvnMetaCommand(const MvnQueryDesc& mvn, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(mvn, hardware));
}

HRESULT QueryMvnLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<MvnLayoutRules>(data, hardware);
}

}  // namespace BRIVO
