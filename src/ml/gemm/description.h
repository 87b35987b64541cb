#pragma once

#include "ml/activation.h"
#include "ml/creation_request.h"
#include "ml/layout_query.h"
#include "ml/parameters.h"

// Output = activation(Alpha * A * B + Beta * C), where A and B may each be transposed first.

namespace BRIVO {

enum class MatrixTransform : u64 { None, Transpose };

struct GemmAttributes {
    TensorDataType Precision;
    MatrixTransform ATransform;
    MatrixTransform BTransform;
    f32 Alpha;
    f32 Beta;
    MetaCommandOptionalActivation Activation;
    u64 BindFlags;
};

template <class Tensor>
struct GemmDesc {
    Tensor ADesc;
    Tensor BDesc;
    OptionalTensor<Tensor> CDesc;
    Tensor OutputDesc;
    GemmAttributes Attributes;

    TensorList<Tensor, 4> Tensors() const { return {&ADesc, &BDesc, CDesc.OrNull(), &OutputDesc}; }
    bool TransposesA() const { return Attributes.ATransform == MatrixTransform::Transpose; }
    bool TransposesB() const { return Attributes.BTransform == MatrixTransform::Transpose; }

    // An operand is a vector when it could be one in a product that gives a vector: a column on the left and
    // a row on the right count as matrices.
    bool IsMatrixA() const {
        const bool isColumn = ADesc.Size[Axis::Width] == 1;
        return ADesc.Size[Axis::Height] != 1 && (!isColumn || Attributes.ATransform == MatrixTransform::None);
    }
    bool IsMatrixB() const {
        const bool isRow = BDesc.Size[Axis::Height] == 1;
        return BDesc.Size[Axis::Width] != 1 && (!isRow || Attributes.BTransform == MatrixTransform::None);
    }
    // The one form that comes in batches, and whose kernel takes B for its matrix and A for its vector.
    bool IsRowTimesTransposedMatrix() const {
        return !IsMatrixA() && IsMatrixB() && Attributes.ATransform == MatrixTransform::None && TransposesB();
    }
};
using GemmCreateDesc = GemmDesc<MetaCommandTensorDesc>;
using GemmQueryDesc = GemmDesc<MetaCommandQueryTensorDesc>;
using LegacyGemmCreateDesc = GemmDesc<LegacyTensorDesc>;
static_assert(PackedSize<GemmCreateDesc>() == 712 && PackedSize<GemmQueryDesc>() == 488 &&
              PackedSize<LegacyGemmCreateDesc>() == 520);

// The product is M rows of N columns, each element a sum of K terms.
struct GemmShape {
    u64 m;
    u64 n;
    u64 k;
};
template <class Tensor>
GemmShape ShapeOf(const GemmDesc<Tensor>& gemm) {
    return {.m = gemm.OutputDesc.Size[Axis::Height],
            .n = gemm.OutputDesc.Size[Axis::Width],
            .k = gemm.ADesc.Size[gemm.TransposesA() ? Axis::Height : Axis::Width]};
}

extern const OperatorParameters GemmParameters, LegacyGemmParameters;

// The application's description in the newest form and with all its strides. Throws unless kernels can run
// it.
GemmCreateDesc ImportGemmDesc(const CreationRequest& request);
// Makes an untransposed vector of a transposed one: both lie in memory alike.
void FoldGemmVectorTranspose(GemmCreateDesc& gemm);

// Whether kernels can run these values: one rule for creation, the query and the selection catalogue.
bool AreAttributesSupported(const GemmAttributes& attributes);
// Kernels take their bounds from the output and from A, and would leave any operand that is smaller.
template <class Tensor>
bool DoSizesAgree(const GemmDesc<Tensor>& gemm);
HRESULT ValidateGemmDesc(const GemmCreateDesc& gemm);
// The same answer, where all tensors are known to be dense.
HRESULT ValidateDenseGemmDesc(const GemmCreateDesc& gemm);
HRESULT ValidateGemmMetaCommand(const GemmQueryDesc& gemm);
HRESULT QueryGemmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO
