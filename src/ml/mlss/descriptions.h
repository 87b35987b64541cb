#pragma once

#include "ml/convolution/description.h"
#include "ml/convolution/shape.h"

// The descriptions that selectors and shaders read: those of the operators, with missing strides filled in
// and each tensor classified. They are made only from descriptions that pass the tests of selectable.h.

namespace BRIVO::MLSS {

// The indices of an operator's tensors. The first three are a shader's inputs.
struct Operand {
    enum : u32 { Input, Filter, Bias, Output, Count, A = Input, B = Filter, C = Bias };
};
template <class Value>
using ForOperands = std::array<Value, Operand::Count>;

// Each layout, dimension and type is one bit, so that a byte can list those that a kernel supports.
struct LayoutBits {
    static constexpr u8 Nchw = 1, Nhwc = 2, Other = 64, Any = 255;
};
struct DimensionBits {
    static constexpr u8 Batch = 1, Feature = 2, Z = 4, Y = 8, X = 16, Any = 31;
};
struct TypeBits {
    static constexpr u8 Float32 = 1, Float16 = 2, Uint32 = 4, Uint8 = 8, Int32 = 16, Int8 = 32;
};

// Returns 0 for a type that the catalogue does not support.
u8 DataTypeBit(TensorDataType type);
u8 LayoutBit(TensorLayout layout);
u8 DimensionBit(const TensorShape& tensor, std::size_t dimension);

// All 0 for an absent tensor.
struct TensorClass {
    u8 LayoutClass;        // the LayoutBits that fit; only one in a normalized description
    u8 MissingStrideMask;  // the DimensionBits along which the tensor repeats one element
};

// Returns the LayoutBits of every layout that the strides allow. Unlike GetTensorLayout, this also finds the
// layout of a broadcast tensor.
u8 ClassifyTensorLayout(const TensorShape& tensor);
TensorClass ClassifyTensorDesc(const TensorShape& tensor);
// Whether the tensor is packed. Always true if its layout is neither NCHW nor NHWC.
bool CheckMlssTensorLayout(const TensorShape& tensor, TensorClass tensorClass);

// In the next two descriptions, managed tensors have the flag Static: the catalogue treats both kinds alike.
struct MlssGemmDesc : GemmCreateDesc {
    ForOperands<TensorClass> Classes;
};

struct MlssConvolutionDesc : ConvolutionCreateDesc {
    ForOperands<TensorClass> Classes;
    ConvolutionShape Shape;
    ConvTensor PaddedInputDesc;  // the input, with the strides of its padded copy when it needs one
    bool PaddingNeeded;
    bool GemmCompatible;
    bool Pointwise;  // the input can be the second operand of the product as it is

    bool IsNhwc(u32 operand) const { return Classes[operand].LayoutClass == LayoutBits::Nhwc; }
};

MlssGemmDesc NormalizeGemmDesc(const GemmCreateDesc& gemm);
MlssConvolutionDesc NormalizeConvolutionDesc(const ConvolutionCreateDesc& convolution);
// Describes the convolution as a matrix product: output = filter * input + bias.
MlssGemmDesc MakeImplicitGemmDesc(const MlssConvolutionDesc& convolution);

// Whether the attributes allow computing the convolution as a product. Its tensors' layouts matter too.
bool HasGemmAttributes(const TensorShape& input, const ConvolutionAttributes& attributes);

}  // namespace BRIVO::MLSS
