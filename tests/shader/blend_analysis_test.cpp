#include "shader/blend_analysis.h"

#include <gmock/gmock.h>

namespace BRIVO {
namespace {

using ddi::Format;
using ddi::TargetBlendDescription;
using testing::ElementsAre;
using Formats = std::array<Format, ddi::MaxRenderTargets>;

constexpr Format FourChannels = Format::R8G8B8A8_UNORM, TwoChannels = Format::R16G16_FLOAT;

// The factors in the runtime's numbers; both operations add.
constexpr TargetBlendDescription Blending(u32 source, u32 destination, u32 sourceAlpha, u32 destinationAlpha,
                                          u8 writeMask = 15) {
    return {1, 0, source, destination, 1, sourceAlpha, destinationAlpha, 1, 0, writeMask};
}

TEST(BlendAnalysisTest, FormatsHaveTheirChannels) {
    for (u32 format = 0; format < 120; ++format) {
        const auto isIn = [format](u32 first, u32 last) { return format >= first && format <= last; };
        u8 expected = format == 65 ? 8 : format == 26 || format == 85 ? 7 : 15;
        if (isIn(16, 18) || isIn(34, 38) || isIn(49, 52)) expected = 3;
        if (isIn(41, 43) || format == 54 || isIn(56, 59) || isIn(61, 64)) expected = 1;
        EXPECT_EQ(FormatChannelMask(Format{format}), expected) << format;
    }
}

TEST(BlendAnalysisTest, RemovesBlendingThatChangesNothing) {
    constexpr TargetBlendDescription OnlyAlpha = Blending(2, 1, 5, 6);
    const struct {
        const char* name;
        bool isIndependent;
        Formats formats;
        u32 count;
        bool isChanged, endsIndependent;
        bool blends[2];
    } cases[] = {
        {"one target", false, {TwoChannels}, 1, true, false, {false, false}},
        {"no effect on either", false, {TwoChannels, TwoChannels}, 2, true, false, {false, false}},
        {"no effect on the second", false, {FourChannels, TwoChannels}, 2, true, true, {true, false}},
        {"no effect on the first", false, {TwoChannels, FourChannels}, 2, true, true, {false, true}},
        {"an effect on both", false, {FourChannels, FourChannels}, 2, false, false, {true, true}},
        {"no target", false, {}, 0, true, false, {false, false}},
        {"each its own", true, {FourChannels, TwoChannels}, 2, true, true, {true, false}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        ddi::BlendDescription blend{0, row.isIndependent, {OnlyAlpha}};
        if (row.isIndependent) blend.targets[1] = OnlyAlpha;
        EXPECT_EQ(RemoveNoOpBlending(blend, {row.formats, row.count}), row.isChanged);
        EXPECT_EQ(blend.independentBlend, row.endsIndependent);
        for (u32 i = 0; i < 2; ++i) EXPECT_EQ(blend.Of(i).blendEnable, row.blends[i]) << i;
    }
}

TEST(BlendAnalysisTest, KnowsTheChannelsThatAreRead) {
    const auto masks = [](ddi::BlendDescription blend, Format format, u32 count) {
        const auto all = ComputeOutputChannelMasks(blend, {Formats{format}, count});
        return std::array{all[0], all[1]};
    };
    EXPECT_THAT(masks({0, 0, {Blending(2, 2, 5, 6, 0xE)}}, TwoChannels, 1), ElementsAre(2, 0));
    EXPECT_THAT(masks({0, 0, {Blending(2, 6, 2, 1)}}, TwoChannels, 1), ElementsAre(11, 0));
    EXPECT_THAT(masks({.alphaToCoverage = 1}, Format::Unknown, 0), ElementsAre(8, 0));
    EXPECT_THAT(masks({0, 0, {Blending(16, 1, 2, 1)}}, FourChannels, 1), ElementsAre(15, 7));
    EXPECT_THAT(masks({0, 0, {Blending(2, 19, 2, 1)}}, TwoChannels, 1), ElementsAre(3, 8));
    EXPECT_THAT(masks({0, 0, {Blending(2, 1, 18, 1)}}, TwoChannels, 1), ElementsAre(3, 0));
    EXPECT_THAT(masks({0, 0, {Blending(2, 1, 18, 1)}}, FourChannels, 1), ElementsAre(15, 8));
}

TEST(BlendAnalysisTest, ClassifiesEquations) {
    TargetBlendDescription subtracting = Blending(5, 6, 5, 6);
    subtracting.alphaOperation = ddi::BlendOperation::Subtract;
    const struct {
        TargetBlendDescription target;
        Format format;
        u32 expected;
    } cases[] = {
        {Blending(5, 6, 5, 6), FourChannels, 1}, {Blending(6, 5, 6, 5), FourChannels, 2},
        {Blending(5, 6, 1, 2), FourChannels, 3}, {Blending(2, 1, 2, 6), FourChannels, 4},
        {Blending(2, 2, 5, 1), TwoChannels, 5},  {Blending(9, 1, 1, 2), FourChannels, 6},
        {Blending(2, 2, 2, 2), FourChannels, 7}, {Blending(9, 1, 7, 1), FourChannels, 8},
        {Blending(5, 2, 1, 2), FourChannels, 9}, {Blending(2, 5, 1, 5), FourChannels, 10},
        {Blending(2, 2, 2, 2), TwoChannels, 11}, {Blending(14, 2, 1, 2), FourChannels, 0},
        {subtracting, FourChannels, 0},
    };
    for (const auto& row : cases) {
        const auto classes = ComputeBlendClasses({0, 0, {row.target}}, {Formats{row.format}, 1});
        EXPECT_EQ(classes[0], row.expected) << "case " << &row - cases;
    }
    const ddi::BlendDescription twoSources{0, 1, {Blending(18, 1, 2, 1), Blending(2, 2, 1, 2)}};
    EXPECT_EQ(ComputeBlendClasses(twoSources, {Formats{}, 1})[1], 5u);
}

}  // namespace
}  // namespace BRIVO
