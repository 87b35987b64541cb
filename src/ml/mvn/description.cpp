#include "ml/mvn/description.h"

namespace BRIVO {

namespace {

using namespace parameter;

constexpr ParameterField Attributes[] = {Integer("Precision"),
                                         Integer("CrossChannel"),
                                         Integer("NormalizeVariance"),
                                         Float("Epsilon"),
                                         Record("Activation", OptionalActivationFields),
                                         Integer("BindFlags")};
constexpr ParameterField Creation[] = {Record("InputDesc", TensorFields),
                                       Record("ScaleDesc", OptionalTensorFields),
                                       Record("BiasDesc", OptionalTensorFields),
                                       Record("OutputDesc", TensorFields), Record("Attributes", Attributes)};
constexpr ParameterField Initialization[] = {InOut("InputResource"), InOut("ScaleResource"),
                                             InOut("BiasResource"), Persistent, Temporary};
constexpr ParameterField Execution[] = {In("InputResource"),   In("ScaleResource"), In("BiasResource"),
                                        Out("OutputResource"), Persistent,          Temporary};

}  // namespace

constinit const OperatorParameters MvnParameters{Creation, Initialization, Execution};

MvnCreateDesc ImportMvnDesc(const CreationRequest& request) {
    auto mvn = request.Read<MvnCreateDesc>();
    RefuseUnless(AllTensors(mvn.Tensors(), IsTensorStrideAligned));
    FillAllPackedStrides(mvn);
    ThrowIfFailed(ValidateMvnDesc(mvn, request.hardware));
    return mvn;
}

}  // namespace BRIVO
