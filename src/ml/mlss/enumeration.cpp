#include "ml/mlss/registry.h"
#include "ml/mlss/selectable.h"

namespace BRIVO::MLSS {

namespace {

// Each row of an NCHW tensor, and each pixel of an NHWC one, must begin on a 32-bit word.
PerDimension ComputePackingFactors(TensorLayout layout, const TensorShape& tensor) {
    if (layout != TensorLayout::Nchw && layout != TensorLayout::Nhwc) return {1, 1, 1, 1, 1};
    PerDimension factors{1, 1, 1, 1};
    factors[layout == TensorLayout::Nchw ? Axis::Height : Axis::Width] =
        sizeof(u32) / TensorDataTypeSize(tensor.DataType);
    return factors;
}

// Unlike the operators' records, this one has a fixed first word and counts the base alignment in elements.
MlssCandidateTensor FillCandidateTensor(const TensorShape& tensor, TensorLayout layout, StrideRule strides,
                                        const MlssSettings& settings) {
    constexpr u64 FirstWord = 64;
    MlssCandidateTensor record = DefaultRequirements(tensor, settings.HardwareOrNone());
    record.DimensionCount = FirstWord;
    record.BaseAlignmentInBytes /= TensorDataTypeSize(tensor.DataType);
    record.StrideAlignment = ComputePackingFactors(layout, tensor);
    record.SetStrides(strides);
    return record;
}

}  // namespace

struct MlssSelectorRegistry::Enumeration {
    const MetaCommandLayoutQuery<Operand::Count>& query;
    TensorList<TensorShape, Operand::Count> tensors;
    MlssCandidateList& list;

    bool IsListed(u64 combination) const {
        return std::ranges::count(std::span(list.Records, list.RecordCount), combination,
                                  &MlssCandidate::CandidateIndex) != 0;
    }

    // For direct convolutions, only the layouts of the input and the output matter.
    ForOperands<u8> LayoutsOf(u64 combination, SelectorList selectors) const {
        ForOperands<u8> layouts{};
        for (u32 i = 0; i < Operand::Count; ++i) {
            const bool matters =
                selectors != SelectorList::Convolution || i == Operand::Input || i == Operand::Output;
            if (matters && tensors[i] != nullptr) layouts[i] = LayoutBit(query.Candidates[combination][i]);
        }
        return layouts;
    }

    void Append(u64 combination, const Selector& selector, const MlssSettings& settings) const {
        MlssCandidate candidate{
            list.RecordCount == 0 ? LayoutSupport::LayoutPreferred : LayoutSupport::LayoutSupported,
            combination};
        for (u32 i = 0; i < Operand::Count; ++i) {
            if (tensors[i] == nullptr) continue;
            candidate.Tensors[i] = FillCandidateTensor(*tensors[i], query.Candidates[combination][i],
                                                       selector.strides[i], settings);
        }
        list.Records[list.RecordCount++] = candidate;
    }
};

void MlssSelectorRegistry::EnumerateShaders(SelectorList list, SelectionCase each,
                                            const Enumeration& enumeration) const {
    if (enumeration.query.CandidateCount > MaxLayoutCandidates) return;
    for (const auto& [selector, entry] : selectors_) {
        if (selector->list != list) continue;
        for (u64 combination = 0; combination < enumeration.query.CandidateCount; ++combination) {
            each.requirement.layouts = enumeration.LayoutsOf(combination, list);
            if (!enumeration.IsListed(combination) && selector->IsSupported(entry->Caps, each))
                enumeration.Append(combination, *selector, each.settings);
        }
    }
}

void MlssSelectorRegistry::EnumerateConvolutionShaders(const MlssSettings& settings,
                                                       const MlssConvolutionQuery& query,
                                                       MlssCandidateList& list) const {
    list.RecordCount = 0;
    const ConvolutionQueryDesc& convolution = query.Desc;
    if (!IsConvolutionQuerySelectable(convolution)) return;
    const Enumeration enumeration{query, convolution.Tensors(), list};
    const MlssQueryShape shape = MlssQueryShape::Of(convolution);
    if (settings.EnableGemmbasedConvolution == 1 &&
        HasGemmAttributes(convolution.InputDesc, convolution.Attributes)) {
        EnumerateShaders(SelectorList::GemmBased,
                         {shape, DeriveGemmBasedQueryRequirement(convolution), settings}, enumeration);
    }
    EnumerateShaders(SelectorList::Convolution,
                     {shape, DeriveConvolutionQueryRequirement(convolution), settings}, enumeration);
}

void MlssSelectorRegistry::EnumerateGemmShaders(const MlssSettings& settings, const MlssGemmQuery& query,
                                                MlssCandidateList& list) const {
    list.RecordCount = 0;
    const GemmQueryDesc& gemm = query.Desc;
    if (!IsGemmQuerySelectable(gemm)) return;
    EnumerateShaders(SelectorList::Gemm,
                     {MlssQueryShape::Of(gemm), DeriveGemmQueryRequirement(gemm), settings},
                     {query, gemm.Tensors(), list});
}

}  // namespace BRIVO::MLSS
