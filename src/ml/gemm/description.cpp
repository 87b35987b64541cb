#include "ml/gemm/description.h"

#include "ml/dense_tensor.h"

namespace BRIVO {

namespace {

using namespace parameter;

constexpr ParameterField Epilogue[] = {Float("Alpha"), Float("Beta"),
                                       Record("Activation", OptionalActivationFields), Integer("BindFlags")};
constexpr ParameterField Attributes[] = {Integer("Precision"), Integer("ATransform"), Integer("BTransform"),
                                         Inline(Epilogue)};
constexpr ParameterField Creation[] = {Record("ADesc", TensorFields), Record("BDesc", TensorFields),
                                       Record("CDesc", OptionalTensorFields),
                                       Record("OutputDesc", TensorFields), Record("Attributes", Attributes)};
constexpr ParameterField LegacyCreation[] = {Record("DescA", LegacyTensorFields),
                                             Record("DescB", LegacyTensorFields),
                                             Record("DescC", OptionalLegacyTensorFields),
                                             Record("DescOut", LegacyTensorFields),
                                             Integer("Precision"),
                                             Integer("TransA"),
                                             Integer("TransB"),
                                             Inline(Epilogue)};
constexpr ParameterField Initialization[] = {InOut("AResource"), InOut("BResource"), InOut("CResource"),
                                             Persistent, Temporary};
constexpr ParameterField Execution[] = {In("AResource"),       In("BResource"), In("CResource"),
                                        Out("OutputResource"), Persistent,      Temporary};

GemmCreateDesc ConvertLegacyGemmDesc(const LegacyGemmCreateDesc& legacy) {
    RefuseUnless(legacy.Attributes.Precision != TensorDataType::Float16);
    GemmCreateDesc gemm{ConvertLegacyTensorDesc(legacy.ADesc), ConvertLegacyTensorDesc(legacy.BDesc),
                        ConvertLegacyOptionalTensorDesc(legacy.CDesc),
                        ConvertLegacyTensorDesc(legacy.OutputDesc), legacy.Attributes};
    // Operators of the first GUID get no operands at initialization, so these are read from the application's
    // own buffers.
    for (TensorShape* operand : std::initializer_list<TensorShape*>{&gemm.ADesc, &gemm.BDesc, &gemm.CDesc}) {
        if (operand->IsManaged()) operand->Flags = TensorFlags::None;
    }
    return gemm;
}

void FoldVectorTranspose(TensorShape& tensor, MatrixTransform& transform) {
    using namespace Axis;
    PerDimension &size = tensor.Size, &stride = tensor.Stride;
    if (transform != MatrixTransform::Transpose || (size[Height] != 1 && size[Width] != 1)) return;
    transform = MatrixTransform::None;
    std::swap(size[Height], size[Width]);
    if (size[Width] == 1) {
        stride[Height] = stride[Width];
        return;
    }
    stride[Width] = stride[Height];
    // Dimensions of size 1 get the stride of a tensor without gaps. The others keep the application's
    // strides: a batch may have gaps between its vectors.
    for (const std::size_t outer : {Height, Channel, Batch}) {
        if (size[outer] == 1) stride[outer] = stride[outer + 1] * size[outer + 1];
    }
}

}  // namespace

constinit const OperatorParameters GemmParameters{Creation, Initialization, Execution};
constinit const OperatorParameters LegacyGemmParameters{LegacyCreation, OnlyPersistent, Execution};

void FoldGemmVectorTranspose(GemmCreateDesc& gemm) {
    FoldVectorTranspose(gemm.ADesc, gemm.Attributes.ATransform);
    FoldVectorTranspose(gemm.BDesc, gemm.Attributes.BTransform);
}

GemmCreateDesc ImportGemmDesc(const CreationRequest& request) {
    GemmCreateDesc gemm = request.isLegacy ? ConvertLegacyGemmDesc(request.Read<LegacyGemmCreateDesc>())
                                           : request.Read<GemmCreateDesc>();
    const bool isDense = CompleteIfDense(gemm.ADesc) && CompleteIfDense(gemm.BDesc) &&
                         (!gemm.CDesc.IsPresent() || CompleteIfDense(gemm.CDesc)) &&
                         CompleteIfDense(gemm.OutputDesc);
    if (!isDense) {
        RefuseUnless(AllTensors(gemm.Tensors(), IsTensorStrideAligned));
        FillAllPackedStrides(gemm);
    }
    FoldGemmVectorTranspose(gemm);
    ThrowIfFailed(isDense ? ValidateDenseGemmDesc(gemm) : ValidateGemmDesc(gemm));
    return gemm;
}

}  // namespace BRIVO
