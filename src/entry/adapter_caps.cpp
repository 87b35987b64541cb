#include "entry/adapter_caps.h"

#include <algorithm>
#include <span>

#include "core/adapter.h"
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

// One capability query of the runtime. `AnswerWhole` throws if the runtime expects another size.
struct Question {
    const u32* info;
    void* data;
    u32 size;

    void RequireSize(std::size_t expected) const {
        if (size != expected) throw Exception(E_INVALIDARG);
    }
    u32* Words() const { return static_cast<u32*>(Require(data)); }
    void Answer(std::span<const u32> words) const { std::copy(words.begin(), words.end(), Words()); }
    void Answer(std::initializer_list<u32> words) const { std::copy(words.begin(), words.end(), Words()); }
    void AnswerWhole(std::initializer_list<u32> words) const {
        RequireSize(words.size() * sizeof(u32));
        Answer(words);
    }
};

// Answers that never change, and whether the size in the query must match.
struct FixedAnswer {
    u32 type;
    bool isSizeChecked;
    u32 count;
    u32 words[4];
};
constexpr FixedAnswer FixedAnswers[] = {
    {1005, false, 1, {0}}, {1007, false, 1, {13}}, {1062, true, 1, {127}},         {1067, true, 1, {0}},
    {1069, false, 1, {1}}, {1077, false, 1, {1}},  {1078, false, 4, {1, 1, 1, 1}},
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

// Newer runtimes have more options: each asks for as many words as it knows. The words whose bits are set in
// `untouched` are not written.
void AnswerOptions(const Question& question, std::span<const u32> words, std::initializer_list<u32> sizes,
                   u64 untouched = 0) {
    if (std::find(sizes.begin(), sizes.end(), question.size) == sizes.end()) throw Exception(E_INVALIDARG);
    u32* answer = question.Words();
    for (u32 i = 0; i < question.size / sizeof(u32); ++i) {
        if (!base::Bit(untouched, i)) answer[i] = words[i];
    }
}

void AnswerShaderOptions(const Question& question, const Adapter& adapter) {
    const bool isNewer = static_cast<i32>(adapter.block.platform.platformCode) >= 1270;
    const u32 lanes = isNewer ? 32 : 16;
    const u32 words[] = {2,
                         adapter.switches.shaderOptionsWord1,
                         1,
                         1,
                         1,
                         1,
                         isNewer ? 8u : 16u,
                         lanes,
                         lanes * adapter.switches.engineCount,
                         1,
                         1,
                         0,
                         0,
                         0,
                         adapter.switches.shaderOptionsWord14 ? 5u : 0u,
                         adapter.switches.shaderOptionsWord15};
    AnswerOptions(question, words, {20, 36, 40, 44, 60, 64});
}

void AnswerD3D12Options(const Question& question) {
    constexpr u32 Words[31] = {3, 3, 3, 0, 1, 1, 2, 0, 1, 1, 7, 1, 0, 1, 0, 0,
                               0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1, 0};
    constexpr u64 Untouched = 1 << 24 | 1 << 26 | 1 << 27 | 1 << 28;
    AnswerOptions(question, Words, {28, 36, 52, 60, 68, 72, 92, 100, 104, 108, 116, 120, 124}, Untouched);
}

void AnswerTextureLayouts(const Question& question, const Adapter& adapter, u32 wordsWithInfo,
                          bool hasLastWord) {
    if (question.info != nullptr) {
        if (*question.info > 15) throw Exception(E_INVALIDARG);
        std::fill_n(question.Words(), wordsWithInfo, 256 + *question.info);
        return;
    }
    const u32 feature = adapter.switches.swizzleFeature;
    if (hasLastWord) {
        question.AnswerWhole({15, 15, 0, feature, 0});
    } else {
        question.AnswerWhole({15, 15, 0, feature});
    }
}

using DescribeSwizzle = decltype(siblings::SkmClientOperations::DescribeSwizzle);

void AnswerSwizzlePattern(const Question& question, siblings::SkmClient* client, DescribeSwizzle describe,
                          u32 size) {
    question.RequireSize(size);
    const u32 index = *Require(question.info);
    if (index > NoSwizzle) throw Exception(E_INVALIDARG);
    u32* answer = question.Words();
    std::memset(answer, 0, size);
    if (index == NoSwizzle) return;
    CallOutside([&] { describe(client, Swizzles[index].masks, 0, answer); });
    if (index < SlicedSwizzles) answer[size / sizeof(u32) - 1] = 1;
}

void AnswerMemoryArchitecture(const Question& question, const Adapter& adapter) {
    const u32 last = adapter.switches.memoryArchitectureWord2;
    if (question.size == 12) question.Answer({1, 1, last});
    if (question.size == 20) question.Answer({1, 1, last, 0, 1});
}

void AnswerShaderModels(const Question& question) {
    constexpr u32 Models[] = {0x50015, 0x60000, 0x60005, 0x60010, 0x60015, 0x60020, 0x60025,
                              0x60030, 0x60035, 0x60040, 0x60045, 0x60050, 0x60055};
    struct List {
        u32* count;
        u32* models;
    };
    question.RequireSize(sizeof(List));
    const List& list = *static_cast<const List*>(Require(question.data));
    if (list.models == nullptr) {
        *Require(list.count) = std::size(Models);
    } else {
        std::copy(std::begin(Models), std::end(Models), list.models);
    }
}

void AnswerPipelineSupport(const Question& question) {
    constexpr i32 HighestFirst[] = {13, 12, 11, 10, 2};
    question.RequireSize(2 * sizeof(u32));
    u32* words = question.Words();
    const auto accepted = static_cast<i32>(words[0]);
    const i32* level = std::find_if(std::begin(HighestFirst), std::end(HighestFirst),
                                    [&](i32 candidate) { return candidate <= accepted; });
    if (level == std::end(HighestFirst)) throw Exception(E_INVALIDARG);
    words[1] = static_cast<u32>(*level);
}

void AnswerFixed(const Question& question, u32 type) {
    const FixedAnswer* answer = std::find_if(std::begin(FixedAnswers), std::end(FixedAnswers),
                                             [&](const FixedAnswer& row) { return row.type == type; });
    if (answer == std::end(FixedAnswers)) throw Exception(E_INVALIDARG);
    if (answer->isSizeChecked) question.RequireSize(answer->count * sizeof(u32));
    question.Answer({answer->words, answer->count});
}

void AnswerCaps(Adapter& adapter, u32 type, const Question& question) {
    siblings::SkmClient* client = adapter.layoutModule.Client();
    switch (type) {
        case 1000:
            return AnswerTextureLayouts(question, adapter, 2, false);
        case 1060:
            return AnswerTextureLayouts(question, adapter, 6, true);
        case 1001:
            return AnswerSwizzlePattern(question, client, client->operations->DescribeSwizzle, 104);
        case 1061:
            return AnswerSwizzlePattern(question, client, client->operations->DescribeSwizzle2, 232);
        case 1002:
            return AnswerMemoryArchitecture(question, adapter);
        case 1003:
            if (*Require(question.info) == 1)
                question.AnswerWhole({0x0200FFFF, 0x01000100, 0x0000FFFF, 0, 0});
            return;
        case 1004:
            return AnswerShaderOptions(question, adapter);
        case 1006:
            return AnswerD3D12Options(question);
        case 1009:
            return question.AnswerWhole({client->operations->GetPlatform(client)->answer1009});
        case 1012:
            return AnswerShaderModels(question);
        case 1059:
            return question.AnswerWhole({adapter.switches.mapsGpuAddresses ? 0u : 7u});
        case 1071:
            question.Answer({1});
            adapter.reportsMarkers = true;
            return;
        case 1074:
            return AnswerPipelineSupport(question);
        case 1068:
            return ThrowIfFailed(QueryMetaCommand(
                *static_cast<const ddi::MetaCommandQueryData*>(Require(question.data)), adapter));
        case 1010:
            throw Exception(E_NOTIMPL);
        default:
            return AnswerFixed(question, type);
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
