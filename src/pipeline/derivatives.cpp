#include "pipeline/derivatives.h"

#include "base/table.h"
#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

using Reference = siblings::ProgramConstantEntry;

namespace {

// Data that the application has declared static is not tracked.
bool IsStatic(const Reference& reference, const RootSignature* signature) {
    const ddi::RootParameter* parameter =
        signature != nullptr ? signature->ParameterAt(reference.rootSignatureBufferOffsetInBytes) : nullptr;
    if (parameter == nullptr || parameter->type == ddi::RootParameter::Constants) return false;
    if (parameter->type != ddi::RootParameter::DescriptorTable)
        return reference.kind == Reference::ConstantBuffer && (parameter->use.extra & ddi::DataIsStatic) != 0;
    const u32 range = reference.tableOffsetInBytes / sizeof(u32);
    return reference.kind == Reference::Table && range < parameter->table.rangeCount &&
           (parameter->table.ranges[range].flags & ddi::DataIsStatic) != 0;
}

bool IsTracked(const Reference& reference, const ShaderTracking& tracking) {
    if (reference.kind == Reference::Constants) return tracking.tracksRootConstants;
    if (reference.kind == Reference::Table) return tracking.tracksTables;
    return reference.kind == Reference::ConstantBuffer;
}

// Returns the first item for which `isWanted` holds. If there is none, appends `added` and returns that.
template <class T, class Test>
T& FindOrAdd(std::vector<T>& items, T added, Test isWanted) {
    const auto found = std::ranges::find_if(items, isWanted);
    return found != items.end() ? *found : items.emplace_back(std::move(added));
}

TrackedValueCandidate& CandidateOf(TrackedRootTable& table, const Reference& reference) {
    const bool isConstant = reference.kind == Reference::Constants;
    const u32 rootOffset = isConstant ? 0 : reference.rootSignatureBufferOffsetInBytes;
    const u32 storageOffset = reference.kind == Reference::Table ? reference.tableOffsetInBytes : 0;
    TrackedRootEntry& entry =
        FindOrAdd(table, {reference.kind, rootOffset, 0, storageOffset}, [&](const TrackedRootEntry& other) {
            return other.kind == reference.kind && other.rootOffset == rootOffset &&
                   other.storageOffset == storageOffset;
        });
    const u32 offset =
        isConstant ? reference.rootSignatureBufferOffsetInBytes : reference.constantBufferOffsetInBytes;
    return FindOrAdd(entry.candidates, {.offset = offset},
                     [&](const TrackedValueCandidate& other) { return other.offset == offset; });
}

}  // namespace

bool TracksRootValues(const Device& device) {
    const auto& thresholds = device.shaderTracking.thresholds;
    return std::ranges::any_of(thresholds, [](const auto& threshold) { return threshold.has_value(); }) &&
           !device.isLegacy;
}

TrackedRootTable BuildShaderDerivativeInfo(const Device& device, ddi::ShaderKind kind,
                                           const siblings::ProgramHead& program,
                                           const RootSignature* signature) {
    const ShaderTracking& tracking = device.shaderTracking;
    const std::optional<u32> threshold = tracking.thresholds[static_cast<u32>(kind)];
    if (!threshold) return {};

    // The constants that are worth tracking. With `anyValue`, the compiler has named no value for which a
    // variant would be faster.
    std::vector<Reference> references(program.constants.data,
                                      program.constants.data + program.constants.count);
    std::erase_if(references, [&](const Reference& reference) {
        return reference.anyValue != 0 || reference.weight < *threshold || !IsTracked(reference, tracking) ||
               IsStatic(reference, signature);
    });

    TrackedRootTable table;
    for (const Reference& reference : references)
        CandidateOf(table, reference);  // adds the candidates in the compiler's order
    std::ranges::stable_sort(references, std::greater(),
                             [](const Reference& reference) { return reference.weight; });
    for (const Reference& reference : references) {
        TrackedValueCandidate& candidate = CandidateOf(table, reference);
        const u32 value = reference.value;
        if (candidate.valueCount < std::size(candidate.values) &&
            !base::Contains(std::span(candidate.values, candidate.valueCount), value)) {
            candidate.values[candidate.valueCount++] = value;
        }
    }
    return table;
}

}  // namespace BRIVO
