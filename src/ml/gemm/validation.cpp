#include "ml/gemm/description.h"

namespace BRIVO {

namespace {

using namespace Axis;
using enum MatrixTransform;

// Whether a kernel supports the operands' transposes in the operator's precision.
template <class Tensor>
bool HasKernelForTransforms(const GemmDesc<Tensor>& gemm) {
    const MatrixTransform a = gemm.Attributes.ATransform, b = gemm.Attributes.BTransform;
    const bool isMatrixA = gemm.IsMatrixA(), isMatrixB = gemm.IsMatrixB();
    if (!isMatrixB && b == Transpose && gemm.BDesc.Size[Height] > 1) return false;
    if (gemm.Attributes.Precision == TensorDataType::Float32)
        return !(isMatrixA && isMatrixB && a == None && b == Transpose);
    const bool hasVectorKernel = isMatrixB ? !isMatrixA && b == Transpose : !isMatrixA || a != Transpose;
    return hasVectorKernel || (a == None && b == None && gemm.CDesc.IsPresent());
}

bool IsBatch(const TensorShape& tensor) {
    return tensor.Size[Batch] != 1 || tensor.Size[Channel] != 1;
}

template <class Tensor>
bool HasSupportedTensors(const GemmDesc<Tensor>& gemm) {
    return HasUniformTensors(gemm) && !gemm.OutputDesc.IsManaged();
}

template <class Tensor>
bool HasKernelForShapes(const GemmDesc<Tensor>& gemm) {
    const bool isBatch = IsBatch(gemm.ADesc) || IsBatch(gemm.BDesc) || IsBatch(gemm.OutputDesc) ||
                         (gemm.CDesc.IsPresent() && IsBatch(gemm.CDesc));
    return HasKernelForTransforms(gemm) && (!isBatch || gemm.IsRowTimesTransposedMatrix());
}

// Checks the rules that creation and the query share, except for the last ones, which are in ValidateProduct.
// ValidateDenseGemmDesc leaves out those that dense tensors satisfy anyway.
template <class Tensor>
HRESULT ValidateGemmAttributes(const GemmDesc<Tensor>& gemm) {
    const bool isTransformed = gemm.Attributes.ATransform != None || gemm.Attributes.BTransform != None;
    if (!AreAttributesSupported(gemm.Attributes) || !HasSupportedTensors(gemm) ||
        HasRefusedStrides(gemm.ADesc) || HasRefusedStrides(gemm.BDesc) ||
        HasRefusedStrides(gemm.OutputDesc) ||
        (isTransformed && gemm.CDesc.IsPresent() && HasRefusedStrides(gemm.CDesc))) {
        return DXGI_ERROR_UNSUPPORTED;
    }
    if (AnyTensor(gemm.Tensors(), IsEmptyTensor)) return E_INVALIDARG;
    return SupportedIf(HasKernelForShapes(gemm) && AllTensors(gemm.Tensors(), IsTensorAddressable));
}
// Checks the last rules that creation and the query share: those for the transforms and the sizes.
template <class Tensor>
HRESULT ValidateProduct(const GemmDesc<Tensor>& gemm) {
    if (gemm.Attributes.ATransform > Transpose || gemm.Attributes.BTransform > Transpose)
        return DXGI_ERROR_UNSUPPORTED;
    return DoSizesAgree(gemm) ? S_OK : E_INVALIDARG;
}

// Kernels take a pitch for the rows, and none for the elements in a row.
bool HasPackedRows(const TensorShape& tensor) {
    return tensor.Stride[Width] <= 1 || (tensor.Size[Width] == 1 && IsTensorBroadcasted(tensor));
}

bool HasKernelForLayouts(const GemmCreateDesc& gemm) {
    return IsNchw(gemm.ADesc) && IsNchw(gemm.BDesc) && IsNchw(gemm.OutputDesc) &&
           (!gemm.CDesc.IsPresent() || AreUnitSizeStridesAscending(gemm.CDesc)) &&
           AllTensors(gemm.Tensors(), HasPackedRows);
}

struct GemmLayoutRules {
    using Description = GemmQueryDesc;
    static constexpr std::size_t B = 1;

    const Description& gemm;
    const MlHardware& hardware;

    static HRESULT Validate(const Description& gemm, const MlHardware&) {
        return ValidateGemmMetaCommand(gemm);
    }
    LayoutSupport Evaluate(const LayoutCandidate<4>& candidate, RequirementsOfTensors<4>& tensors,
                           bool) const {
        tensors[B].SetStrides(StrideRule::Packed);
        return SupportIf(IsAllNchw(candidate, gemm.Tensors()));
    }
};

}  // namespace

bool AreAttributesSupported(const GemmAttributes& attributes) {
    return IsActivationSupported(attributes.Activation);
}

template <class Tensor>
bool DoSizesAgree(const GemmDesc<Tensor>& gemm) {
    const auto [m, n, k] = ShapeOf(gemm);
    const auto holds = [&](const TensorShape& tensor, u64 rows, u64 columns, bool isTransposed) {
        if (isTransposed) std::swap(rows, columns);
        return tensor.Size[Batch] == gemm.OutputDesc.Size[Batch] &&
               tensor.Size[Channel] == gemm.OutputDesc.Size[Channel] && tensor.Size[Height] == rows &&
               tensor.Size[Width] == columns;
    };
    return holds(gemm.ADesc, m, k, gemm.TransposesA()) && holds(gemm.BDesc, k, n, gemm.TransposesB()) &&
           (!gemm.CDesc.IsPresent() || holds(gemm.CDesc, m, n, false));
}
template bool DoSizesAgree(const GemmCreateDesc&);

HRESULT ValidateGemmDesc(const GemmCreateDesc& gemm) {
    if (const HRESULT result = ValidateGemmAttributes(gemm); Failed(result)) return result;
    return HasKernelForLayouts(gemm) ? ValidateProduct(gemm) : DXGI_ERROR_UNSUPPORTED;
}

[[gnu::flatten]] HRESULT ValidateDenseGemmDesc(const GemmCreateDesc& gemm) {
    if (!AreAttributesSupported(gemm.Attributes) || !HasSupportedTensors(gemm) || !HasKernelForShapes(gemm))
        return DXGI_ERROR_UNSUPPORTED;
    return ValidateProduct(gemm);
}

HRESULT ValidateGemmMetaCommand(const GemmQueryDesc& gemm) {
    const HRESULT result = ValidateGemmAttributes(gemm);
    return Failed(result) ? result : ValidateProduct(gemm);
}

HRESULT QueryGemmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    return AnswerLayoutQuery<GemmLayoutRules>(data, hardware);
}

}  // namespace BRIVO
