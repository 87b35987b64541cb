#include "shader/stage_keys.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"

namespace BRIVO {

using siblings::GraphicsCompileInputs;

namespace {

template <class T>
void MixArray(HashChain& chain, const siblings::Array<const T>& array) {
    if (array.count != 0) chain.HashBytes(array.data, std::size_t{array.count} * sizeof(T));
}

// All state hashes end with these values, except for the hull stage's.
void MixCommonState(HashChain& chain, const GraphicsCompileInputs& inputs) {
    MixArray(chain, inputs.commonArray);
    if (inputs.deviceOption != 0) chain.Mix64(inputs.deviceOptionWord);
}

void MixViewLocations(HashChain& chain, const GraphicsCompileInputs& inputs) {
    const siblings::ViewInstancing views = inputs.viewInstancing;
    for (u32 i = 0; i < views.count; ++i) {
        chain.Mix(views.locations[i].arrayIndex);
        chain.Mix(views.locations[i].viewport);
    }
}

// Hashes words that usually equal `Usual`. The hash of `Usual` is computed at compile time.
template <u32... Usual>
HashChain ChainOfMostly(decltype(Usual)... words) {
    constexpr auto chainOf = [](auto... each) {
        HashChain chain;
        (chain.Mix(each), ...);
        return chain;
    };
    constexpr HashChain UsualChain = chainOf(Usual...);
    return ((words == Usual) && ...) ? UsualChain : chainOf(words...);
}

// The words of the pixel stage's state, in the order in which they are hashed.
class PixelStateWords {
  public:
    explicit PixelStateWords(const GraphicsCompileInputs& inputs);

    std::span<const u32> Words() const { return {words_, count_}; }

  private:
    static constexpr std::size_t FixedWords = 21, WordsOfTarget = 14;

    std::size_t count_ = 0;
    u32 words_[FixedWords + WordsOfTarget * ddi::MaxRenderTargets];
};

PixelStateWords::PixelStateWords(const GraphicsCompileInputs& inputs) {
    u32* next = words_;
    const auto add = [&](auto... words) { ((*next++ = words), ...); };
    const auto flags = [all = inputs.flags](unsigned first, u32 mask = 1) { return all >> first & mask; };
    const u32 targetCount = std::min<u32>(u32{inputs.targetCount}, ddi::MaxRenderTargets);

    add(inputs.rasterizer.forcedSampleCount, inputs.rasterizer.antialiasedLines);
    add(inputs.blend.alphaToCoverage, inputs.blend.independentBlend);
    for (u32 i = 0; i < targetCount; ++i) {
        const ddi::TargetBlendDescription target = inputs.blend.targets[i];
        add(target.blendEnable, target.logicOpEnable, target.source, target.destination, target.operation);
        add(target.sourceAlpha, target.destinationAlpha, target.alphaOperation);
        add(target.logicOperation, target.writeMask);
    }
    add(targetCount, inputs.sampleCount, inputs.word2098);
    for (u32 i = 0; i < targetCount; ++i)
        add(inputs.words2034[i], inputs.blendClasses[i], inputs.outputChannels[i], inputs.targetBytes[i]);
    add(inputs.pixelSimdWidth, inputs.byte1396);
    add(flags(1), flags(2), flags(3), flags(4, 0xFF), flags(13), flags(15), flags(16), flags(23, 0xFF));
    add(inputs.byte2116, inputs.word2117, flags(22), flags(20));
    count_ = next - words_;
}

// Hashing takes one word after the other, and an application has thousands of pipeline states with only a few
// different pixel states. So each thread remembers the hashes of the last ones.
HashChain ChainOf(const PixelStateWords& state) {
    struct Known {
        PixelStateWords state;
        HashChain chain;
    };
    constexpr std::size_t Remembered = 8;
    thread_local std::optional<Known> recent[Remembered];
    thread_local std::size_t added = 0;

    const std::span<const u32> words = state.Words();
    for (const std::optional<Known>& known : recent) {
        if (known && std::ranges::equal(known->state.Words(), words)) return known->chain;
    }
    HashChain chain;
    chain.HashBytes(words.data(), words.size_bytes());
    recent[added++ % Remembered] = {state, chain};
    return chain;
}

u64 PixelStateHash(const GraphicsCompileInputs& inputs) {
    HashChain chain = ChainOf(PixelStateWords(inputs));
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 DomainOrGeometryStateHash(const GraphicsCompileInputs& inputs) {
    HashChain chain = ChainOfMostly<GraphicsCompileInputs::Word2098, 0, 0>(
        inputs.word2098, inputs.viewInstancing.count, inputs.viewInstancing.flags);
    MixViewLocations(chain, inputs);
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 HullStateHash(const GraphicsCompileInputs& inputs) {
    HashChain chain;
    chain.Mix(inputs.word2098);
    MixArray(chain, inputs.commonArray);
    chain.Mix(static_cast<u32>(static_cast<i64>(inputs.scale)));
    if (inputs.deviceOption != 0) chain.Mix64(inputs.deviceOptionWord);
    return chain.Value();
}

u64 VertexStateHash(const GraphicsCompileInputs& inputs) {
    HashChain chain = ChainOfMostly<0, 0, 0, GraphicsCompileInputs::Word2098, 0, 0>(
        inputs.flags & 1, inputs.flags >> 14 & 1, inputs.compileMode, inputs.word2098,
        inputs.viewInstancing.count, inputs.viewInstancing.flags);
    MixViewLocations(chain, inputs);
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 ArraysHash(const siblings::StageArrays& arrays) {
    HashChain chain;
    const auto mix = [&](const auto& array) {
        if (array.data == nullptr) return;
        chain.Mix(array.count);
        MixArray(chain, array);
    };
    mix(arrays.options);
    mix(arrays.array12);
    mix(arrays.array8);
    mix(arrays.array16);
    return chain.Value();
}

template <class Linkage>
void MixCounts(HashChain& chain, const Linkage* linkage) {
    if (linkage == nullptr || linkage->count == 0) return;
    chain.Mix(linkage->count);
    chain.Mix(linkage->word);
}

void MixAreas(HashChain& chain, const siblings::StageLinkage* linkage) {
    if (linkage != nullptr && linkage->isValid != 0) chain.HashBytes(linkage->areas, sizeof linkage->areas);
}

void MixPreGsLink(HashChain& chain, const siblings::CompiledPreGsLinkProgram* link) {
    if (link == nullptr) return;
    if (link->isValidA != 0) chain.HashBytes(link->areaA, sizeof link->areaA);
    if (link->isValidB != 0) chain.HashBytes(link->areaB, sizeof link->areaB);
}

enum class LaterStage { Hull, Domain, Geometry, Pixel };

const siblings::StageLinkage* GeometryLinkage(const GraphicsCompileInputs& inputs) {
    return inputs.geometryLinkage != nullptr ? &inputs.geometryLinkage->stage : nullptr;
}

// Mixes in the linkage of the stages from `first` on: the counts of all of them, but the areas only up to the
// next stage that is present. That is the one that reads this stage's outputs.
void MixLaterStages(HashChain& chain, const GraphicsCompileInputs& inputs, LaterStage first) {
    if (first <= LaterStage::Hull) MixCounts(chain, inputs.hullLinkage);
    if (first <= LaterStage::Domain) MixCounts(chain, inputs.domainLinkage);
    if (first <= LaterStage::Geometry) MixCounts(chain, GeometryLinkage(inputs));
    MixCounts(chain, inputs.pixelLinkage);

    bool isNext = true;
    const auto passes = [&](u64 shader, unsigned bit) {
        return shader == 0 && (inputs.byte1457 >> bit & 1) == 0;
    };
    if (first <= LaterStage::Hull) {
        MixAreas(chain, inputs.hullLinkage);
        isNext = passes(inputs.shaders.hull, 0);
    }
    if (first <= LaterStage::Domain) {
        if (isNext) MixAreas(chain, inputs.domainLinkage);
        isNext = isNext && passes(inputs.shaders.domain, 1);
    }
    if (first <= LaterStage::Geometry) {
        if (isNext) MixAreas(chain, GeometryLinkage(inputs));
        isNext = isNext && passes(inputs.shaders.geometry, 2);
    }
    const siblings::PixelLinkage* pixel = inputs.pixelLinkage;
    if (isNext && pixel != nullptr && pixel->isValid != 0) chain.HashBytes(pixel->area, sizeof pixel->area);
}

bool HasPlainGeometry(const GraphicsCompileInputs& inputs) {
    return inputs.geometryLinkage == nullptr || inputs.geometryLinkage->flag == 0;
}

// The parts of a stage's key. A part with the value `HashChain::Empty` is absent: it is left out of the key,
// and its field in the record stays as it was.
struct StageParts {
    u64 state;
    u64 arrays;
    u64 buffers;
    unsigned signatureStage;
};

void HashProgramState(const GraphicsCompileInputs& inputs, const StageParts& parts,
                      siblings::StageHashRecord& record) {
    HashChain key;
    if (record.bytecodeHash != 0) key.Mix64(record.bytecodeHash);
    record.state = parts.state;
    key.Mix64(parts.state);
    if (parts.arrays != HashChain::Empty) key.Mix64(record.arrays = parts.arrays);
    if (parts.buffers != HashChain::Empty) key.Mix64(record.buffers = parts.buffers);
    if (inputs.signature != nullptr && inputs.signature->stageKeys[parts.signatureStage] != 0) {
        HashChain signature;
        signature.Mix64(inputs.signature->stageKeys[parts.signatureStage]);
        key.Mix64(record.signature = signature.Value());
    }
    record.stageStateKey = key.Value();
}

}  // namespace

void HashPreGsLinkKey(GraphicsCompileInputs& inputs) {
    HashChain key;
    if (inputs.geometryHashes.bytecodeHash != 0) key.Mix64(inputs.geometryHashes.bytecodeHash);
    key.Mix(inputs.flags >> 21 & 1);
    inputs.preGsLinkKey = key.Value();
}

void HashPsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    if (inputs.shaders.geometry != 0) MixPreGsLink(buffers, inputs.preGsLink);
    HashProgramState(inputs, {PixelStateHash(inputs), ArraysHash(inputs.arrays.pixel), buffers.Value(), 4},
                     inputs.pixelHashes);
}

void HashGsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Pixel);
    MixPreGsLink(buffers, inputs.preGsLink);
    HashProgramState(
        inputs, {DomainOrGeometryStateHash(inputs), ArraysHash(inputs.arrays.geometry), buffers.Value(), 3},
        inputs.geometryHashes);
}

void HashDsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Geometry);
    buffers.Mix(HasPlainGeometry(inputs));
    HashProgramState(
        inputs, {DomainOrGeometryStateHash(inputs), ArraysHash(inputs.arrays.domain), buffers.Value(), 2},
        inputs.domainHashes);
}

void HashHsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Domain);
    HashProgramState(inputs, {HullStateHash(inputs), ArraysHash(inputs.arrays.hull), buffers.Value(), 1},
                     inputs.hullHashes);
}

void HashVsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Hull);
    buffers.Mix(HasPlainGeometry(inputs) && inputs.shaders.domain == 0);
    HashProgramState(inputs, {VertexStateHash(inputs), ArraysHash(inputs.arrays.vertex), buffers.Value(), 0},
                     inputs.vertexHashes);
}

}  // namespace BRIVO
