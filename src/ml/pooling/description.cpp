#include "ml/pooling/description.h"

namespace BRIVO {

namespace {

using namespace parameter;

constexpr ParameterField Window[] = {
    Integer("Precision"),     Integer("Stride", 3),      Integer("WindowSize", 3), Integer("StartPadding", 3),
    Integer("EndPadding", 3), Integer("DimensionCount"), Integer("BindFlags")};
constexpr ParameterField Attributes[] = {Integer("Function"), Inline(Window)};
constexpr ParameterField Creation[] = {Record("InputDesc", TensorFields), Record("OutputDesc", TensorFields),
                                       Record("Attributes", Attributes)};
constexpr ParameterField LegacyCreation[] = {Integer("Function"), Record("DescIn", LegacyTensorFields),
                                             Record("DescOut", LegacyTensorFields), Inline(Window)};
constexpr ParameterField Initialization[] = {InOut("InputResource"), Persistent, Temporary};
constexpr ParameterField Execution[] = {In("InputResource"), Out("OutputResource"), Persistent, Temporary};

PoolingCreateDesc ConvertLegacyPoolingDesc(const LegacyPoolingCreateDesc& legacy) {
    return {ConvertLegacyTensorDesc(legacy.InputDesc),
            ConvertLegacyTensorDesc(legacy.OutputDesc),
            {legacy.Function, legacy.Precision, legacy.Stride, legacy.WindowSize, legacy.StartPadding,
             legacy.EndPadding, legacy.DimensionCount, legacy.BindFlags}};
}

}  // namespace

constinit const OperatorParameters PoolingParameters{Creation, Initialization, Execution};
constinit const OperatorParameters LegacyPoolingParameters{LegacyCreation, OnlyPersistent, Execution};

PoolingCreateDesc ImportPoolingDesc(const CreationRequest& request) {
    PoolingCreateDesc pooling = request.isLegacy
                                    ? ConvertLegacyPoolingDesc(request.Read<LegacyPoolingCreateDesc>())
                                    : request.Read<PoolingCreateDesc>();
    RefuseUnless(AllTensors(pooling.Tensors(), IsTensorStrideAligned));
    FillAllPackedStrides(pooling);
    ThrowIfFailed(ValidatePoolingDesc(pooling, request.hardware));
    return pooling;
}

}  // namespace BRIVO
