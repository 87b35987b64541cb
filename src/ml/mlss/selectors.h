#pragma once

#include "ml/mlss/catalogue.h"

// A selector decides whether a kernel takes a description: the kernel's capabilities must cover the
// requirement, and the selector's own rule must hold. Selection and enumeration use the same rules.

namespace BRIVO::MLSS {

enum class SelectorList { Convolution, GemmBased, Gemm };

// What the rules look at. Rules for convolutions read the members up to and including `product`, rules for
// GEMM those from `product` on.
struct MlssQueryShape {
    const TensorShape* input;
    const TensorShape* filter;
    const TensorShape* output;
    const ConvolutionAttributes* attributes;
    const MlssConvolutionDesc* description;  // null in an enumeration, whose tensors have no strides yet

    GemmShape product;
    bool AIsMatrix;
    bool BIsMatrix;
    bool transposesA;
    bool transposesB;
    u64 columnsOfB;  // after its transposition

    template <class Tensor>
    static MlssQueryShape Of(const ConvolutionDesc<Tensor>& convolution) {
        const PerDimension &filter = convolution.FilterDesc.Size, &output = convolution.OutputDesc.Size;
        return {.input = &convolution.InputDesc,
                .filter = &convolution.FilterDesc,
                .output = &convolution.OutputDesc,
                .attributes = &convolution.Attributes,
                .product = {filter[Axis::Batch], output[Axis::Height] * output[Axis::Width],
                            filter[Axis::Channel] * filter[Axis::Height] * filter[Axis::Width]}};
    }
    template <class Tensor>
    static MlssQueryShape Of(const GemmDesc<Tensor>& gemm) {
        return {.product = ShapeOf(gemm),
                .AIsMatrix = gemm.IsMatrixA(),
                .BIsMatrix = gemm.IsMatrixB(),
                .transposesA = gemm.TransposesA(),
                .transposesB = gemm.TransposesB(),
                .columnsOfB = gemm.BDesc.Size[gemm.TransposesB() ? Axis::Height : Axis::Width]};
    }
};

struct SelectionCase {
    MlssQueryShape shape;
    MlssRequirement requirement;
    const MlssSettings& settings;
};

struct Selector {
    SelectorList list;
    KernelId kernel;
    bool (*rule)(const SelectionCase&);
    ForOperands<StrideRule> strides;  // what an enumeration returns for the operands
    u32 MlssSettings::* enabledBy = nullptr;

    bool IsRegistered(const MlssSettings& settings) const;
    bool IsSupported(const MlssKernelCaps& caps, const SelectionCase& each) const;
};

// The selectors of each list are in the order in which they are tried.
std::span<const Selector> AllSelectors();

}  // namespace BRIVO::MLSS
