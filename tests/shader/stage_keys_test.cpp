#include "shader/stage_keys.h"

#include <gtest/gtest.h>

#include <functional>

namespace BRIVO {
namespace {

using siblings::GraphicsCompileInputs;

class StageKeysTest : public testing::Test {
  protected:
    // All five stages, each with its linkage, as a pipeline state has them.
    StageKeysTest() {
        inputs_.vertexHashes.bytecodeHash = 11;
        inputs_.hullHashes.bytecodeHash = 12;
        inputs_.domainHashes.bytecodeHash = 13;
        inputs_.geometryHashes.bytecodeHash = 14;
        inputs_.pixelHashes.bytecodeHash = 15;
        inputs_.shaders = {1, 2, 3, 4, 5};
        inputs_.targetCount = 2;
        inputs_.word2098 = 384;
        inputs_.scale = 1.0f;
        inputs_.hullLinkage = &hull_;
        inputs_.domainLinkage = &domain_;
        inputs_.geometryLinkage = &geometry_;
        inputs_.pixelLinkage = &pixel_;
        inputs_.preGsLink = &link_;
    }

    // The stages whose keys differ between the two inputs, as letters: vertex, hull, domain, geometry, pixel,
    // link.
    static std::string Difference(GraphicsCompileInputs a, GraphicsCompileInputs b) {
        for (GraphicsCompileInputs* inputs : {&a, &b}) {
            HashPreGsLinkKey(*inputs);
            HashPsProgramState(*inputs);
            HashGsProgramState(*inputs);
            HashDsProgramState(*inputs);
            HashHsProgramState(*inputs);
            HashVsProgramState(*inputs);
        }
        std::string stages;
        if (a.vertexHashes.stageStateKey != b.vertexHashes.stageStateKey) stages += 'v';
        if (a.hullHashes.stageStateKey != b.hullHashes.stageStateKey) stages += 'h';
        if (a.domainHashes.stageStateKey != b.domainHashes.stageStateKey) stages += 'd';
        if (a.geometryHashes.stageStateKey != b.geometryHashes.stageStateKey) stages += 'g';
        if (a.pixelHashes.stageStateKey != b.pixelHashes.stageStateKey) stages += 'p';
        if (a.preGsLinkKey != b.preGsLinkKey) stages += 'l';
        return stages;
    }

    siblings::StageLinkage hull_{}, domain_{};
    siblings::GeometryLinkage geometry_{};
    siblings::PixelLinkage pixel_{};
    siblings::CompiledPreGsLinkProgram link_{};
    GraphicsCompileInputs inputs_{};
};

TEST_F(StageKeysTest, AChangeReachesTheStagesThatDependOnIt) {
    static const siblings::ViewInstancing::Location locations[2] = {{1, 2}, {3, 4}};
    static const siblings::OptionEntry option{1, 2, 3, 4, 5};
    static siblings::SignatureProgram signature{};
    signature.stageKeys[3] = 9;
    static siblings::PixelLinkage pixelLinkage{.isValid = 1, .area = {7}};
    static siblings::StageLinkage domainLinkage{.isValid = 1};
    static siblings::GeometryLinkage geometryLinkage{.flag = 1};

    struct Case {
        const char* what;
        std::function<void(GraphicsCompileInputs&)> change;
        const char* stages;
    };
    const Case cases[] = {
        {"nothing", [](auto&) {}, ""},
        {"code", [](auto& i) { i.geometryHashes.bytecodeHash = 0; }, "gl"},
        {"blend factor", [](auto& i) { i.blend.targets[1].source = 5; }, "p"},
        {"blend factor of an absent target", [](auto& i) { i.blend.targets[2].source = 5; }, ""},
        {"write mask", [](auto& i) { i.blend.targets[0].writeMask = 1; }, "p"},
        {"depth test", [](auto& i) { i.depthStencil.depthEnable = 1; }, ""},
        {"culling", [](auto& i) { i.rasterizer.cullMode = 2; }, ""},
        {"forced samples", [](auto& i) { i.rasterizer.forcedSampleCount = 4; }, "p"},
        {"samples", [](auto& i) { i.sampleCount = 4; }, "p"},
        {"SIMD width", [](auto& i) { i.pixelSimdWidth = 32; }, "p"},
        {"scale", [](auto& i) { i.scale = 2.5f; }, "h"},
        {"fraction of the scale", [](auto& i) { i.scale = 1.5f; }, ""},
        {"views", [](auto& i) { i.viewInstancing = {2, locations, 0}; }, "vdg"},
        {"quick build", [](auto& i) { i.compileMode = 3, i.flags = 3 << 23; }, "vp"},
        {"stream output", [](auto& i) { i.flags = 1 << 21; }, "l"},
        {"unused option word", [](auto& i) { i.deviceOptionWord = 1; }, ""},
        {"option word", [](auto& i) { i.deviceOption = 1; }, "vhdgp"},
        {"option entries", [](auto& i) { i.arrays.hull.options = {&option, 1}; }, "h"},
        {"root signature", [](auto& i) { i.signature = &signature; }, "g"},
        {"pixel linkage", [](auto& i) { i.pixelLinkage = &pixelLinkage; }, "g"},
        {"domain linkage", [](auto& i) { i.domainLinkage = &domainLinkage; }, "h"},
        {"geometry flag", [](auto& i) { i.geometryLinkage = &geometryLinkage; }, "d"},
    };
    for (const Case& c : cases) {
        GraphicsCompileInputs changed = inputs_;
        c.change(changed);
        EXPECT_EQ(Difference(inputs_, changed), c.stages) << c.what;
    }

    // Without the stages between them, the vertex stage passes its outputs to the pixel stage.
    inputs_.shaders = {1, 0, 0, 0, 5};
    GraphicsCompileInputs changed = inputs_;
    changed.pixelLinkage = &pixelLinkage;
    EXPECT_EQ(Difference(inputs_, changed), "vhdg");
}

TEST_F(StageKeysTest, EqualContentsAtOtherAddressesHaveEqualKeys) {
    const siblings::OptionEntry one{1, 2, 3, 4, 5}, other = one;
    GraphicsCompileInputs changed = inputs_;
    inputs_.arrays.vertex.options = {&one, 1};
    changed.arrays.vertex.options = {&other, 1};
    EXPECT_EQ(Difference(inputs_, changed), "");
}

// Hashes more states than a thread remembers, each twice in a row and again much later.
TEST_F(StageKeysTest, TheHashOfAPixelStateDoesNotDependOnEarlierOnes) {
    for (u32 step = 0; step < 100; ++step) {
        const u32 targets = step / 2 % 9, samples = step / 2 % 2 + 1;
        GraphicsCompileInputs inputs{.targetCount = targets, .sampleCount = samples, .flags = 1 << 20};
        std::vector<u32> words(4);
        for (u32 i = 0; i < targets; ++i) {
            inputs.blend.targets[i] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
            words.insert(words.end(), {1, 2, 3, 4, 5, 6, 7, 8, 9, 10});
        }
        words.insert(words.end(), {targets, samples});
        words.resize(words.size() + 4 * targets + 14);
        words.push_back(1);
        HashPsProgramState(inputs);
        ASSERT_EQ(u64{inputs.pixelHashes.state}, HashWords(words.data(), words.size())) << step;
    }
}

TEST_F(StageKeysTest, AbsentPartsDoNotAffectTheKey) {
    GraphicsCompileInputs inputs{};
    inputs.word2098 = 384;
    inputs.scale = 1.0f;
    inputs.hullHashes = {.bytecodeHash = 0x500000007, .signature = 1, .arrays = 2, .buffers = 3};
    HashHsProgramState(inputs);
    const u32 stateWords[] = {384, 1};
    const u64 state = HashWords(stateWords, 2);
    const u32 keyWords[] = {7, 5, static_cast<u32>(state), static_cast<u32>(state >> 32)};
    EXPECT_EQ(u64{inputs.hullHashes.state}, state);
    EXPECT_EQ(u64{inputs.hullHashes.stageStateKey}, HashWords(keyWords, 4));
    EXPECT_EQ(u64{inputs.hullHashes.signature}, 1u);
    EXPECT_EQ(u64{inputs.hullHashes.arrays}, 2u);
    EXPECT_EQ(u64{inputs.hullHashes.buffers}, 3u);
}

}  // namespace
}  // namespace BRIVO
