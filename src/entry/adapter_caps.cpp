#include "entry/adapter_caps.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/table.h"
#include "core/adapter.h"
#include "ddi/caps.h"
#include "ml/operators.h"

namespace BRIVO {

namespace {

using ddi::DdiVersion;

constexpr DdiVersion Versions[] = {
    DdiVersion::Of(ddi::Interface2, 8),   DdiVersion::Of(ddi::Interface10, 5),
    DdiVersion::Of(ddi::Interface20, 8),  DdiVersion::Of(ddi::Interface30, 4),
    DdiVersion::Of(ddi::Interface40, 3),  DdiVersion::Of(ddi::Interface50, 4),
    DdiVersion::Of(ddi::Interface60, 4),  DdiVersion::Of(ddi::Interface70, 6),
    DdiVersion::Of(ddi::Interface80, 1),  DdiVersion::Of(ddi::Interface80, 4),
    DdiVersion::Of(ddi::Interface80, 6),  DdiVersion::Of(ddi::Interface80, 8),
    DdiVersion::Of(ddi::Interface80, 9),  DdiVersion::Of(ddi::Interface80, 90),
    DdiVersion::Of(ddi::Interface80, 91), DdiVersion::Of(ddi::Interface80, 92),
};

// How many of `Versions` an adapter supports: the count of the first row whose bits are all set in the
// adapter's `interfaceSupport`.
struct SupportedCount {
    u32 bits;
    u32 count;
};
constexpr SupportedCount SupportedCounts[] = {
    {InterfaceSupport::Interface80Build92, 16}, {InterfaceSupport::Interface80Build4, 10},
    {InterfaceSupport::Interface80, 9},         {InterfaceSupport::Interface70, 8},
    {InterfaceSupport::Interface60, 7},         {InterfaceSupport::Interface50, 6},
    {InterfaceSupport::Interface40, 5},         {InterfaceSupport::Interface30, 4},
    {InterfaceSupport::Interface20, 3},         {0, 2},
};

// The value of a field that an answer leaves as the runtime has set it.
constexpr u32 Untouched = ~0u;

// One capability query of the runtime.
struct Question {
    const u32* info;
    void* data;
    u32 size;

    bool HasSize(std::initializer_list<std::size_t> sizes) const { return base::Contains(sizes, size); }
    void RequireSize(std::initializer_list<std::size_t> sizes) const {
        if (!HasSize(sizes)) throw Exception(E_INVALIDARG);
    }
    u32* Words() const { return static_cast<u32*>(Require(data)); }

    void Answer(std::initializer_list<u32> words) const { std::copy(words.begin(), words.end(), Words()); }
    // Throws if the runtime expects another size.
    void AnswerWhole(std::initializer_list<u32> words) const {
        RequireSize({words.size() * sizeof(u32)});
        Answer(words);
    }
    // Writes the fields that the runtime knows.
    template <class Record>
    void AnswerFields(const Record& record) const {
        const auto words = std::bit_cast<std::array<u32, sizeof(Record) / sizeof(u32)>>(record);
        u32* answer = Words();
        for (u32 i = 0; i < size / sizeof(u32); ++i) {
            if (words[i] != Untouched) answer[i] = words[i];
        }
    }
};

// Swizzle patterns by index: the bits of a tile's offset that belong to each coordinate.
struct SwizzleMasks {
    u32 masks[4];
};
constexpr SwizzleMasks Swizzles[] = {
    {{0x0E0F, 0x01F0}},         {{0x01FF, 0x0E00}},         {{0x0E15, 0x01EA}},
    {{0xAA0F, 0x55F0}},         {{0xAA8F, 0x5570}},         {{0xAACF, 0x5530}},
    {{0x900F, 0x4A30, 0x25C0}}, {{0x920F, 0x4930, 0x24C0}}, {{0x930F, 0x4830, 0x24C0}},
    {{0x0A0F, 0x05F0}},         {{0x0A8F, 0x0570}},         {{0x0ACF, 0x0530}},
    {{0x000F, 0x0A30, 0x05C0}}, {{0x020F, 0x0930, 0x04C0}}, {{0x030F, 0x0830, 0x04C0}},
};
constexpr u32 NoSwizzle = std::size(Swizzles);
constexpr u32 SlicedSwizzles = 3;  // the first patterns store one depth slice after the other

void AnswerShaderCaps(const Question& question, const Adapter& adapter) {
    const HardwareSwitches& switches = adapter.switches;
    const bool isNewer = static_cast<i32>(adapter.block.platform.platformCode) >= 1270;
    const u32 lanes = isNewer ? 32 : 16;
    question.RequireSize({20, 36, 40, 44, 60, 64});
    question.AnswerFields(ddi::ShaderCaps{
        .minPrecision = ddi::ShaderCaps::MinPrecision16Bit,
        .doubleOps = switches.doubleOps,
        .shaderSpecifiedStencilRef = 1,
        .typedUavLoadAdditionalFormats = 1,
        .rovs = 1,
        .waveOps = 1,
        .waveLaneCountMin = isNewer ? 8u : 16u,
        .waveLaneCountMax = lanes,
        .totalLaneCount = lanes * switches.engineCount,
        .int64Ops = 1,
        .native16BitOps = 1,
        .waveMmaTier = switches.waveMma ? ddi::ShaderCaps::WaveMmaTier0_5 : 0,
        .atomicInt64OnDescriptorHeapResource = switches.atomicInt64OnDescriptorHeapResource,
    });
}

void AnswerD3D12Options(const Question& question) {
    constexpr ddi::D3D12Options Options{
        .resourceBindingTier = 3,
        .conservativeRasterizationTier = 3,
        .tiledResourcesTier = 3,
        .vpAndRtArrayIndexFromAnyShaderFeedingRasterizerSupportedWithoutGsEmulation = 1,
        .outputMergerLogicOp = 1,
        .resourceHeapTier = 2,
        .programmableSamplePositionsTier = 1,
        .copyQueueTimestampQueriesSupported = 1,
        .writeBufferImmediateQueueFlags = 7,  // 3D, compute and copy queues
        .viewInstancingTier = 1,
        .reservedBufferPlacementSupported = 1,
        .backgroundProcessingSupported = 1,
        .samplerFeedbackTier = Untouched,
        .meshShaderSupportsFullRangeRenderTargetArrayIndex = Untouched,
        .variableRateShadingSumCombinerSupported = Untouched,
        .meshShaderPerPrimitiveShadingRateSupported = Untouched,
        .msPrimitivesPipelineStatisticIncludesCulledPrimitives = 1,
    };
    question.RequireSize({28, 36, 52, 60, 68, 72, 92, 100, 104, 108, 116, 120, 124});
    question.AnswerFields(Options);
}

void AnswerTextureLayouts(const Question& question, const Adapter& adapter, u32 size, u32 wordsWithInfo) {
    constexpr u32 FirstPattern = 256;  // the runtime's number for the first of `Swizzles`
    if (question.info != nullptr) {
        if (*question.info > NoSwizzle) throw Exception(E_INVALIDARG);
        std::fill_n(question.Words(), wordsWithInfo, FirstPattern + *question.info);
        return;
    }
    question.RequireSize({size});
    question.AnswerFields(ddi::TextureLayoutCaps{
        .deviceDependentLayoutCount = std::size(Swizzles),
        .deviceDependentSwizzleCount = std::size(Swizzles),
        .supportsRowMajorTexture = adapter.switches.rowMajorTextures,
    });
}

using DescribeSwizzle = decltype(siblings::SkmClientOperations::DescribeSwizzle);

void AnswerSwizzlePattern(const Question& question, siblings::SkmClient* client, DescribeSwizzle describe,
                          u32 size) {
    question.RequireSize({size});
    const u32 index = *Require(question.info);
    if (index > NoSwizzle) throw Exception(E_INVALIDARG);
    u32* answer = question.Words();
    std::memset(answer, 0, size);
    if (index == NoSwizzle) return;
    CallOutside([&] { describe(client, Swizzles[index].masks, 0, answer); });
    if (index < SlicedSwizzles) answer[size / sizeof(u32) - 1] = 1;
}

void AnswerMemoryArchitecture(const Question& question, const Adapter& adapter) {
    if (!question.HasSize({12, 20})) return;
    question.AnswerFields(ddi::MemoryArchitectureCaps{
        .uma = 1,
        .ioCoherent = 1,
        .cacheCoherent = adapter.switches.cacheCoherent,
        .resourceSerializationTier = 1,
    });
}

void AnswerShaderModels(const Question& question) {
    // Each model from 6.0 on has an experimental and a final version.
    constexpr u32 Models[] = {0x50015, 0x60000, 0x60005, 0x60010, 0x60015, 0x60020, 0x60025,
                              0x60030, 0x60035, 0x60040, 0x60045, 0x60050, 0x60055};
    struct List {
        u32* count;
        u32* models;
    };
    question.RequireSize({sizeof(List)});
    const List& list = *static_cast<const List*>(Require(question.data));
    if (list.models == nullptr) {
        *Require(list.count) = std::size(Models);
    } else {
        std::copy(std::begin(Models), std::end(Models), list.models);
    }
}

void AnswerPipelineSupport(const Question& question) {
    using ddi::PipelineLevel;
    constexpr i32 HighestFirst[] = {PipelineLevel::Level12_1, PipelineLevel::Level12_0,
                                    PipelineLevel::Level11_1, PipelineLevel::Level11_0,
                                    PipelineLevel::Core1_0};
    question.RequireSize({2 * sizeof(u32)});
    u32* words = question.Words();
    const auto accepted = static_cast<i32>(words[0]);
    const i32* level = std::find_if(std::begin(HighestFirst), std::end(HighestFirst),
                                    [&](i32 candidate) { return candidate <= accepted; });
    if (level == std::end(HighestFirst)) throw Exception(E_INVALIDARG);
    words[1] = static_cast<u32>(*level);
}

void AnswerCaps(Adapter& adapter, u32 type, const Question& question) {
    using ddi::CapsType;
    siblings::SkmClient* client = adapter.layoutModule.Client();
    switch (type) {
        case CapsType::TextureLayout:
            return AnswerTextureLayouts(question, adapter, 16, 2);
        case CapsType::TextureLayout_0022:
            return AnswerTextureLayouts(question, adapter, 20, 6);
        case CapsType::SwizzlePattern:
            return AnswerSwizzlePattern(question, client, client->operations->DescribeSwizzle, 104);
        case CapsType::SwizzlePattern_0022:
            return AnswerSwizzlePattern(question, client, client->operations->DescribeSwizzle2, 232);
        case CapsType::MemoryArchitecture:
            return AnswerMemoryArchitecture(question, adapter);
        case CapsType::TextureLayoutSets:
            if (*Require(question.info) == 1)
                question.AnswerWhole({0x0200FFFF, 0x01000100, 0x0000FFFF, 0, 0});
            return;
        case CapsType::Shader:
            return AnswerShaderCaps(question, adapter);
        case CapsType::ArchitectureInfo:
            return question.Answer({0});  // TileBasedDeferredRenderer
        case CapsType::D3D12Options:
            return AnswerD3D12Options(question);
        case CapsType::PipelineSupport:
            return question.Answer({ddi::PipelineLevel::Level12_1});
        case CapsType::PipelineSupport1:
            return AnswerPipelineSupport(question);
        case CapsType::GpuAddress:
            return question.AnswerWhole({client->operations->GetPlatform(client)->gpuAddressCaps});
        case CapsType::ShaderModels:
            return AnswerShaderModels(question);
        case CapsType::CpuPageTableFalsePositives:
            return question.AnswerWhole({adapter.switches.mapsGpuAddresses ? 0u : 7u});
        case CapsType::QueuePriority:
            return question.AnswerWhole({127});  // queues of all kinds can have global real-time priority
        case CapsType::HardwareScheduling:
            return question.AnswerWhole({0});  // ComputeQueuesPer3DQueue
        case CapsType::MetaCommand:
            return ThrowIfFailed(QueryMetaCommand(
                *static_cast<const ddi::MetaCommandQueryData*>(Require(question.data)), adapter));
        case CapsType::BatchedMarkers:
            question.Answer({1});
            adapter.reportsMarkers = true;
            return;
        case CapsType::ParallelExecution:
            return question.Answer({1});
        case CapsType::Options_0090:
            return question.Answer({1});  // RelaxedFormatCastingSupported
        case CapsType::Options_0091:
            return question.Answer({
                1,  // UnrestrictedBufferTextureCopyPitchSupported
                1,  // UnrestrictedVertexElementAlignmentSupported
                1,  // InvertedViewportHeightFlipsYSupported
                1,  // InvertedViewportDepthFlipsZSupported
            });
        case CapsType::TextureLayout1:
            throw Exception(E_NOTIMPL);
        default:
            throw Exception(E_INVALIDARG);
    }
}

}  // namespace

HRESULT GetSupportedVersions(HandleRecord* handle, u32* count, u64* versions) {
    return Guard([&] {
        const HardwareSwitches& switches = ObjectFromHandle<Adapter>(handle).switches;
        Require(count);
        const SupportedCount* row = std::begin(SupportedCounts);
        while (!switches.Supports(row->bits)) ++row;
        if (versions != nullptr) {
            // `*count` is the size of the runtime's array, or 0 if that is not given.
            const u32 written = *count == 0 ? row->count : std::min(*count, row->count);
            for (u32 i = 0; i < written; ++i) versions[i] = Versions[i].word;
            *count = written;
        } else {
            *count = row->count;
        }
    });
}

HRESULT GetCaps(HandleRecord* handle, const ddi::GetCapsArguments* query) {
    return Guard([&] {
        Adapter& adapter = ObjectFromHandle<Adapter>(handle);
        auto* videoCaps = adapter.video.entries.GetCaps;
        if (videoCaps != nullptr && videoCaps(handle, query) == S_OK) return;
        const Question question{static_cast<const u32*>(Require(query)->query), query->data, query->dataSize};
        AnswerCaps(adapter, query->type, question);
    });
}

}  // namespace BRIVO
