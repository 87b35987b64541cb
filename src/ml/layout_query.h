#pragma once

#include "ddi/meta_commands.h"
#include "ml/description.h"
#include "ml/hardware.h"

// Before it creates an operator, an application may propose combinations of tensor layouts, the candidates.
// The driver returns a record for each one that it supports, the best one first. If it does not support the
// operator as described, the query succeeds without any records. Nothing here allocates.

namespace BRIVO {

inline constexpr std::size_t MaxLayoutCandidates = 16;

template <std::size_t TensorCount>
using LayoutCandidate = std::array<TensorLayout, TensorCount>;

enum class LayoutSupport : u64 { None = 0, LayoutSupported = 0x1000, LayoutPreferred = 0x2000 };

// What a tensor's strides may be.
enum class StrideRule : u64 { Packed = 0, Any = ~u64{0} };

struct TensorLayoutRequirements {
    u64 DimensionCount;
    u64 PhysicalSizeInElements;
    u64 BaseAlignmentInBytes;
    PerDimension StrideAlignment;
    PerDimension Stride;

    void SetStrides(StrideRule rule) {
        std::fill_n(Stride.begin(), OperatorDimensions, static_cast<u64>(rule));
    }
};
static_assert(sizeof(TensorLayoutRequirements) == 104);

template <std::size_t TensorCount>
using RequirementsOfTensors = std::array<TensorLayoutRequirements, TensorCount>;

template <std::size_t TensorCount>
struct LayoutSupportRecord {
    LayoutSupport Support;
    u64 CandidateIndex;
    RequirementsOfTensors<TensorCount> Tensors;  // zeros for an absent one
};

// The input of a query. The operator's description follows directly after it.
template <std::size_t TensorCount>
struct MetaCommandLayoutQuery {
    LayoutCandidate<TensorCount> Candidates[MaxLayoutCandidates];
    u64 CandidateCount;
};

template <std::size_t TensorCount>
struct MetaCommandLayoutQueryResult {
    LayoutSupportRecord<TensorCount> Records[MaxLayoutCandidates];
    u64 RecordCount;
};

// The default requirements for a tensor: any strides, and the GPU's base alignment.
TensorLayoutRequirements DefaultRequirements(const TensorShape& tensor, const MlHardware& hardware);

constexpr LayoutSupport SupportIf(bool isSupported) {
    return isSupported ? LayoutSupport::LayoutSupported : LayoutSupport::None;
}

// Whether the candidate has NCHW for all tensors that are present.
template <std::size_t TensorCount>
bool IsAllNchw(const LayoutCandidate<TensorCount>& candidate,
               const TensorList<TensorShape, TensorCount>& tensors) {
    for (std::size_t i = 0; i < TensorCount; ++i) {
        if (tensors[i] != nullptr && candidate[i] != TensorLayout::Nchw) return false;
    }
    return true;
}

// Answers the query of one operator. `Rules` is a class of that operator. It is constructed from a valid
// description and the hardware, and has these members:
//   Rules::Description                              the operator's query structure
//   Rules::Validate(description, hardware)          fails if the description is not supported
//   rules.Evaluate(candidate, tensors, isFirst)     returns the candidate's support, and adapts `tensors`,
//                                                   which hold the default requirements. `isFirst`: no
//                                                   candidate has been accepted so far
template <class Rules>
HRESULT AnswerLayoutQuery(const ddi::MetaCommandQueryData& data, const MlHardware& hardware) {
    using Description = typename Rules::Description;
    constexpr std::size_t TensorCount = std::tuple_size_v<decltype(Description().Tensors())>;
    using Query = MetaCommandLayoutQuery<TensorCount>;
    using Result = MetaCommandLayoutQueryResult<TensorCount>;
    if (IsTooSmall(data.QueryInputSize, sizeof(Query) + PackedSize<Description>())) return E_INVALIDARG;
    if (IsTooSmall(data.QueryOutputSize, sizeof(Result))) return E_INVALIDARG;

    const auto query = base::Load<Query>(data.QueryInput);
    const auto description =
        ReadDescription<Description>(static_cast<const u8*>(data.QueryInput) + sizeof query);
    Result& result = *static_cast<Result*>(data.QueryOutput);
    result.RecordCount = 0;
    if (Failed(Rules::Validate(description, hardware))) return S_OK;

    LayoutSupportRecord<TensorCount> defaults{};
    for (std::size_t i = 0; i < TensorCount; ++i) {
        if (const TensorShape* tensor = description.Tensors()[i])
            defaults.Tensors[i] = DefaultRequirements(*tensor, hardware);
    }
    const Rules rules{description, hardware};
    std::size_t best = 0;  // the last record that is preferred, or else the first record
    for (u64 i = 0; i < std::min<u64>(query.CandidateCount, MaxLayoutCandidates); ++i) {
        LayoutSupportRecord<TensorCount> record = defaults;
        record.CandidateIndex = i;
        record.Support = rules.Evaluate(query.Candidates[i], record.Tensors, result.RecordCount == 0);
        if (record.Support == LayoutSupport::None) continue;
        if (record.Support == LayoutSupport::LayoutPreferred) best = result.RecordCount;
        result.Records[result.RecordCount++] = record;
    }
    if (result.RecordCount == 0) return S_OK;
    std::swap(result.Records[0], result.Records[best]);
    result.Records[0].Support = LayoutSupport::LayoutPreferred;
    return S_OK;
}

}  // namespace BRIVO
