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

    // A counts as a vector if it is a row or a transposed column, and B if it is a column or a transposed
    // row. All other operands are matrices.
    bool IsMatrixA() const {
        const bool isColumn = ADesc.Size[Axis::Width] == 1;
        return ADesc.Size[Axis::Height] != 1 && (!isColumn || Attributes.ATransform == MatrixTransform::None);
    }
    bool IsMatrixB() const {
        const bool isRow = BDesc.Size[Axis::Height] == 1;
        return BDesc.Size[Axis::Width] != 1 && (!isRow || Attributes.BTransform == MatrixTransform::None);
    }
    // The only form that meta-commands support with batches. Its kernel takes B as matrix and A as vector.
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

// Returns the application's description, converted from the older form if it came with the first GUID, and
// with missing strides filled in. Throws if the driver does not support it.
GemmCreateDesc ImportGemmDesc(const CreationRequest& request);
// Replaces transposed vectors by untransposed ones, which have the same layout in memory.
void FoldGemmVectorTranspose(GemmCreateDesc& gemm);

// Whether kernels support the attributes, apart from precision and transforms. Creation, the query and the
// selection catalogue all use this check.
bool AreAttributesSupported(const GemmAttributes& attributes);
// Whether the sizes of all operands match. Kernels take their bounds from the output and from A, and would
// read beyond any operand that is smaller.
template <class Tensor>
bool DoSizesAgree(const GemmDesc<Tensor>& gemm);
HRESULT ValidateGemmDesc(const GemmCreateDesc& gemm);
// Returns the same as ValidateGemmDesc, but skips the checks that dense tensors always pass. All tensors must
// be dense.
HRESULT ValidateDenseGemmDesc(const GemmCreateDesc& gemm);
HRESULT ValidateGemmMetaCommand(const GemmQueryDesc& gemm);
HRESULT QueryGemmLayouts(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

}  // namespace BRIVO
