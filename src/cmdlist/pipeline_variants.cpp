#include "cmdlist/pipeline_variants.h"

#include "base/hash.h"
#include "base/table.h"
#include "cmdlist/command_list.h"
#include "gpu/surface_state.h"
#include "pipeline/variants.h"

namespace BRIVO {

// The last variant that a list has found, and memory for the next search.
struct VariantSearch {
    const PipelineVariants* variants = nullptr;
    u64 key = 0;
    const PipelineState* found = nullptr;

    VariantValues values;
    std::vector<u32> blob;
};

namespace {

using Entry = TrackedRootEntry;

template <class T>
std::optional<T> LoadInside(std::span<const u8> bytes, u64 offset) {
    if (offset + sizeof(T) > bytes.size()) return std::nullopt;
    return base::Load<T>(bytes.data(), offset);
}

// The GPU address of an entry's buffer. It comes from the application and may be invalid.
std::optional<u64> BufferOf(const Entry& entry, const RootArguments& arguments, const BoundHeaps& heaps) {
    if (entry.kind == Entry::ConstantBuffer) return LoadInside<u64>(arguments.Values(), entry.rootOffset);
    const DescriptorHeap* heap = heaps[ddi::DescriptorHeapType::Views];
    if (entry.kind != Entry::Table || heap == nullptr || heap->Storage().cpuAddress == nullptr)
        return std::nullopt;
    const u64 view = u64{arguments.TableAt(entry.rootOffset)} + entry.storageOffset;
    return LoadInside<u64>({heap->Storage().cpuAddress, heap->Storage().size},
                           view + SurfaceStateDescriptor::Address.dword * sizeof(u32));
}

// The data that an entry refers to. Empty if the CPU cannot access it.
std::span<const u8> DataOf(const Entry& entry, const CommandList& list, const RootArguments& arguments) {
    constexpr u64 AddressMask = (u64{1} << 48) - 1;
    if (entry.kind == Entry::Constants) return arguments.Values();
    const std::optional<u64> address = BufferOf(entry, arguments, list.state.heaps);
    return address ? list.device.mappedHeaps.FindAllocationByGpuAddress(*address & AddressMask)
                   : std::span<const u8>();
}

void CollectTrackedRootValues(const CommandList& list, const RootArguments& arguments,
                              const TrackedRootTable& table, std::vector<TrackedRootValue>& values) {
    values.clear();
    for (const Entry& entry : table) {
        const std::span<const u8> data = DataOf(entry, list, arguments);
        if (data.empty()) continue;
        const bool isConstant = entry.kind == Entry::Constants;
        for (const TrackedValueCandidate& candidate : entry.candidates) {
            const u32 offset = candidate.offset;
            const std::optional<u32> value =
                offset == TrackedValueCandidate::NoOffset ? 0 : LoadInside<u32>(data, offset);
            if (!value || !base::Contains(std::span(candidate.values, candidate.valueCount), *value))
                continue;
            values.push_back({entry.kind, isConstant ? offset : entry.rootOffset,
                              isConstant ? entry.location : offset, entry.storageOffset, *value});
        }
    }
}

// Fills `blob` with the number of values of each stage, then the values. Returns its hash.
u64 BuildStateKeyBlob(const VariantValues& values, std::vector<u32>& blob) {
    blob.clear();
    for (const auto& stage : values.stages) blob.push_back(static_cast<u32>(stage.size()));
    for (const auto& stage : values.stages) {
        for (const TrackedRootValue& found : stage)
            blob.insert(blob.end(),
                        {found.kind, found.rootOffset, found.location, found.storageOffset, found.value});
    }
    return CityHash64(blob.data(), blob.size() * sizeof(u32));
}

// Null while there is no variant for the current root values.
const PipelineState* FindVariant(CommandList& list, const PipelineVariants& variants) {
    const RootArguments& arguments = list.state.ArgumentsOf(variants.Source().mode.kind);
    if (arguments.Signature() == nullptr) return nullptr;
    if (list.state.variants == nullptr) list.state.variants = std::make_shared<VariantSearch>();
    VariantSearch& search = *list.state.variants;

    bool hasValues = false;
    for (std::size_t stage = 0; stage < search.values.stages.size(); ++stage) {
        CollectTrackedRootValues(list, arguments, variants.Tracked()[stage], search.values.stages[stage]);
        hasValues |= !search.values.stages[stage].empty();
    }
    if (!hasValues) return nullptr;

    const u64 key = BuildStateKeyBlob(search.values, search.blob);
    if (search.found == nullptr || search.variants != &variants || search.key != key) {
        search.found = variants.Find(key, search.values);
        search.variants = &variants;
        search.key = key;
    }
    return search.found;
}

}  // namespace

const PipelineState& SelectPipelineVariant(CommandList& list, const PipelineState& bound,
                                           RootValues rootValues) {
    const PipelineState& pipeline = bound.TwinOrSelf();
    const PipelineVariants* variants = pipeline.Variants();
    if (variants == nullptr) return pipeline;
    const PipelineState* variant = rootValues == RootValues::AsSet ? FindVariant(list, *variants) : nullptr;
    return variant != nullptr ? *variant : variants->Source();
}

}  // namespace BRIVO
