#include "ml/mvn/description.h"

namespace BRIVO {

namespace {

bool ValidateMvnAttributes(const MvnAttributes& attributes) {
    return attributes.CrossChannel != 1 && IsActivationSupported(attributes.Activation);
}

// The rules of both creation and the query.
template <class Tensor>
bool IsSupportedAtAll(const MvnDesc<Tensor>& mvn, const MlHardware& hardware) {
    const auto isRefused = [](const Tensor& tensor) {
        return IsEmptyTensor(tensor) || HasRefusedStrides(tensor);
    };
    return hardware.HasMvn() && ValidateMvnAttributes(mvn.Attributes) && HasUniformTensors(mvn) &&
           !AnyTensor(mvn.Tensors(), isRefused) && !mvn.InputDesc.IsManaged() && !mvn.OutputDesc.IsManaged();
}

struct MvnLayoutRules {
    using Description = MvnQueryDesc;
    static constexpr auto Validate = ValidateMvnMetaCommand;

    const Description& mvn;
    const MlHardware& hardware;

    LayoutSupport Judge(const LayoutCandidate<4>& candidate, RequirementsOfTensors<4>&, bool) const {
        return SupportIf(IsAllNchw(candidate, mvn.Tensors()));
    }
};

}  // namespace

HRESULT ValidateMvnDesc(const MvnCreateDesc& mvn, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(mvn, hardware) && AllTensors(mvn.Tensors(), IsNchw) &&
                       AllTensors(mvn.Tensors(), IsTensorAddressable));
}

HRESULT ValidateMvnMetaCommand(const MvnQueryDesc& mvn, const MlHardware& hardware) {
    return SupportedIf(IsSupportedAtAll(mvn, hardware));
}

HRESULT QueryMvnLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<MvnLayoutRules>(data, hardware);
}

}  // namespace BRIVO
