#include "shader/stage_keys.h"

#include <algorithm>

#include "base/bytes.h"

namespace BRIVO {

using siblings::GraphicsCompileInputs;

namespace {

template <class T>
void MixArray(HashChain& chain, const siblings::Array<const T>& array) {
    chain.HashBytes(array.data, std::size_t{array.count} * sizeof(T));
}

// What every stage but the linked ones ends with.
void MixCommonState(HashChain& chain, const GraphicsCompileInputs& inputs) {
    MixArray(chain, inputs.commonArray);
    if (inputs.deviceOption != 0) chain.Mix64(inputs.deviceOptionWord);
}

void MixViewInstancing(HashChain& chain, const GraphicsCompileInputs& inputs) {
    const siblings::ViewInstancing views = inputs.viewInstancing;
    chain.Mix(views.count);
    chain.Mix(views.flags);
    for (u32 i = 0; i < views.count; ++i) {
        chain.Mix(views.locations[i].arrayIndex);
        chain.Mix(views.locations[i].viewport);
    }
}

void MixTarget(HashChain& chain, const ddi::TargetBlendDescription& target) {
    chain.HashBytes(&target, offsetof(ddi::TargetBlendDescription, writeMask));
    chain.Mix(target.writeMask);
}

u64 PixelState(const GraphicsCompileInputs& inputs) {
    HashChain chain;
    const u32 flags = inputs.flags;
    const auto mixFlag = [&](unsigned bit) { chain.Mix(flags >> bit & 1); };
    const ddi::RasterizerDescription rasterizer = inputs.rasterizer;
    const ddi::BlendDescription blend = inputs.blend;
    const u32 targetCount = std::min(u32{inputs.targetCount}, 8u);

    chain.Mix(rasterizer.forcedSampleCount);
    chain.Mix(rasterizer.antialiasedLines);
    chain.Mix(blend.alphaToCoverage);
    chain.Mix(blend.independentBlend);
    for (u32 i = 0; i < targetCount; ++i) MixTarget(chain, blend.targets[i]);
    chain.Mix(targetCount);
    chain.Mix(inputs.sampleCount);
    chain.Mix(inputs.word2098);
    for (u32 i = 0; i < targetCount; ++i) {
        chain.Mix(inputs.words2034[i]);
        chain.Mix(inputs.blendClasses[i]);
        chain.Mix(inputs.outputChannels[i]);
        chain.Mix(inputs.targetBytes[i]);
    }
    chain.Mix(inputs.pixelSimdWidth);
    chain.Mix(inputs.byte1396);
    mixFlag(1);
    mixFlag(2);
    mixFlag(3);
    chain.Mix(flags >> 4 & 0xFF);
    mixFlag(13);
    mixFlag(15);
    mixFlag(16);
    chain.Mix(flags >> 23 & 0xFF);
    chain.Mix(inputs.byte2116);
    chain.Mix(inputs.word2117);
    mixFlag(22);
    mixFlag(20);
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 DomainOrGeometryState(const GraphicsCompileInputs& inputs) {
    HashChain chain;
    chain.Mix(inputs.word2098);
    MixViewInstancing(chain, inputs);
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 HullState(const GraphicsCompileInputs& inputs) {
    HashChain chain;
    chain.Mix(inputs.word2098);
    MixArray(chain, inputs.commonArray);
    chain.Mix(static_cast<u32>(static_cast<i64>(inputs.scale)));
    if (inputs.deviceOption != 0) chain.Mix64(inputs.deviceOptionWord);
    return chain.Value();
}

u64 VertexState(const GraphicsCompileInputs& inputs) {
    HashChain chain;
    chain.Mix(inputs.flags & 1);
    chain.Mix(inputs.flags >> 14 & 1);
    chain.Mix(inputs.compileMode);
    chain.Mix(inputs.word2098);
    MixViewInstancing(chain, inputs);
    MixCommonState(chain, inputs);
    return chain.Value();
}

u64 Arrays(const siblings::StageArrays& arrays) {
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

// What a stage hands on depends on the next stage that is present, `first` or a later one.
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

// A part that nothing was mixed into is absent: it leaves its field as it was and does not count.
struct StageParts {
    u64 state;
    u64 arrays;
    u64 buffers;
    unsigned signatureStage;
};

void FillRecord(const GraphicsCompileInputs& inputs, const StageParts& parts,
                siblings::StageHashRecord& record) {
    HashChain key;
    if (record.code != 0) key.Mix64(record.code);
    record.state = parts.state;
    key.Mix64(parts.state);
    if (parts.arrays != HashChain::Empty) key.Mix64(record.arrays = parts.arrays);
    if (parts.buffers != HashChain::Empty) key.Mix64(record.buffers = parts.buffers);
    if (inputs.signature != nullptr && inputs.signature->stageKeys[parts.signatureStage] != 0) {
        HashChain signature;
        signature.Mix64(inputs.signature->stageKeys[parts.signatureStage]);
        key.Mix64(record.signature = signature.Value());
    }
    record.key = key.Value();
}

}  // namespace

void HashPreGsLinkKey(GraphicsCompileInputs& inputs) {
    HashChain key;
    if (inputs.geometryHashes.code != 0) key.Mix64(inputs.geometryHashes.code);
    key.Mix(inputs.flags >> 21 & 1);
    inputs.preGsLinkKey = key.Value();
}

void HashPsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    if (inputs.shaders.geometry != 0) MixPreGsLink(buffers, inputs.preGsLink);
    FillRecord(inputs, {PixelState(inputs), Arrays(inputs.arrays.pixel), buffers.Value(), 4},
               inputs.pixelHashes);
}

void HashGsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Pixel);
    MixPreGsLink(buffers, inputs.preGsLink);
    FillRecord(inputs, {DomainOrGeometryState(inputs), Arrays(inputs.arrays.geometry), buffers.Value(), 3},
               inputs.geometryHashes);
}

void HashDsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Geometry);
    buffers.Mix(HasPlainGeometry(inputs));
    FillRecord(inputs, {DomainOrGeometryState(inputs), Arrays(inputs.arrays.domain), buffers.Value(), 2},
               inputs.domainHashes);
}

void HashHsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Domain);
    FillRecord(inputs, {HullState(inputs), Arrays(inputs.arrays.hull), buffers.Value(), 1},
               inputs.hullHashes);
}

void HashVsProgramState(GraphicsCompileInputs& inputs) {
    HashChain buffers;
    MixLaterStages(buffers, inputs, LaterStage::Hull);
    buffers.Mix(HasPlainGeometry(inputs) && inputs.shaders.domain == 0);
    FillRecord(inputs, {VertexState(inputs), Arrays(inputs.arrays.vertex), buffers.Value(), 0},
               inputs.vertexHashes);
}

}  // namespace BRIVO
