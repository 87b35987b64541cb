#include "pipeline/variants.h"

#include "core/device.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

using namespace BRIVO;
using testing::ElementsAre;
using Entries = siblings::ShaderCompilerEntryTable;
using Reference = siblings::ProgramConstantEntry;

// Root constants at offset 0, a constant buffer at 8, a static one at 16, and at 24 a table whose second
// range is static.
constexpr ddi::DescriptorRange TrackedRanges[] = {{2, 1, 0, 0, 0, 0}, {2, 1, 1, 0, ddi::DataIsStatic, 1}};
const RootParameter TrackedParameters[] = {
    {.type = RootParameter::Constants, .use = {0, 0, 2}, .visibility = 0},
    {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0}, .visibility = 0},
    {.type = RootParameter::ConstantBufferView, .use = {2, 0, ddi::DataIsStatic}, .visibility = 0},
    {.type = RootParameter::DescriptorTable, .table = {2, TrackedRanges}, .visibility = 0},
};

constexpr Reference ReferenceTo(u32 kind, u32 rootOffset, u32 bufferOffset, u32 tableOffset, u32 value,
                                u32 weight) {
    return {.kind = kind,
            .rootSignatureBufferOffsetInBytes = rootOffset,
            .constantBufferOffsetInBytes = bufferOffset,
            .tableOffsetInBytes = tableOffset,
            .value = value,
            .weight = weight};
}
constexpr Reference References[] = {
    ReferenceTo(Reference::ConstantBuffer, 8, 32, 0, 7, 20),
    ReferenceTo(Reference::Constants, 4, 0, 0, 1, 50),
    ReferenceTo(Reference::ConstantBuffer, 8, 32, 0, 8, 30),
    ReferenceTo(Reference::ConstantBuffer, 8, 32, 0, 7, 40),
    ReferenceTo(Reference::ConstantBuffer, 8, 36, 0, 9, 10),
    ReferenceTo(Reference::ConstantBuffer, 8, 40, 0, 9, 9),
    ReferenceTo(Reference::ConstantBuffer, 16, 0, 0, 1, 50),
    ReferenceTo(Reference::Table, 24, 4, 4, 1, 50),
    ReferenceTo(Reference::Table, 24, 4, 64, 2, 50),
};

class VariantTest : public PipelineTest {
  protected:
    VariantTest() {
        app->device.SetBackgroundProcessingMode(0);
        sim::Compiler().onProgram = [](unsigned slot, void* record) {
            if (slot == sim::CompilerSlot<&Entries::CompilePsStage>() ||
                slot == sim::CompilerSlot<&Entries::CompileCsProgram>())
                static_cast<siblings::ProgramHead*>(record)->constants = {References, std::size(References)};
        };
    }

    // Only final programs have variants.
    const PipelineState& FinalOf(const sim::PipelineState& pipeline) {
        const auto& quick = ObjectFromHandle<PipelineState>(pipeline.Handle());
        EXPECT_EQ(quick.TwinOrSelf().Variants(), nullptr);
        runtime.RunBackgroundWork();
        return quick.TwinOrSelf();
    }
    // For each tracked constant of a pixel shader: kind, root offset, table offset, offset in its buffer, and
    // the values that are worth a variant.
    std::vector<Words> TrackedValues() {
        const sim::GraphicsPipeline pipeline(app->device, signature, {.pixel = ShaderTraits{++shaders}});
        const PipelineState& final = FinalOf(pipeline);
        EXPECT_EQ(final.MayBeReplaced(), final.Variants() != nullptr);
        std::vector<Words> found;
        if (final.Variants() == nullptr) return found;
        for (const TrackedRootEntry& entry : final.Variants()->Tracked()[0]) {
            for (const TrackedValueCandidate& candidate : entry.candidates) {
                Words& row = found.emplace_back(
                    Words{entry.kind, entry.rootOffset, entry.storageOffset, candidate.offset});
                row.insert(row.end(), candidate.values, candidate.values + candidate.valueCount);
            }
        }
        return found;
    }

    ShaderTracking& tracking = ObjectFromHandle<Device>(app->device.Handle()).shaderTracking;
    const sim::RootSignature signature{app->device,
                                       {std::size(TrackedParameters), TrackedParameters, 0, nullptr, 0}};
    u32 shaders = 10;
};

TEST_F(VariantTest, OnlyValuesThatAreWorthItAreTracked) {
    EXPECT_THAT(TrackedValues(), ElementsAre()) << "a device starts without variants";
    tracking.thresholds[0] = 10;
    EXPECT_THAT(TrackedValues(), ElementsAre(Words{2, 8, 0, 32, 7, 8}, Words{2, 8, 0, 36, 9}));
    tracking = {.thresholds = {35}, .tracksRootConstants = true, .tracksTables = true};
    EXPECT_THAT(TrackedValues(),
                ElementsAre(Words{1, 0, 0, 4, 1}, Words{2, 8, 0, 32, 7}, Words{0, 24, 64, 4, 2}));
    tracking.thresholds[0] = 51;
    EXPECT_THAT(TrackedValues(), ElementsAre());
}

TEST_F(VariantTest, IsBuiltOnceForItsValuesInTheBackground) {
    tracking.thresholds.fill(0);
    tracking.maxVariants = 2;
    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState compute(app->device, signature, shader);
    const sim::GraphicsPipeline graphics(app->device, signature);
    const auto& last = sim::Compiler().last;
    for (const sim::PipelineState* pipeline : {&compute, static_cast<const sim::PipelineState*>(&graphics)}) {
        const PipelineState& source = FinalOf(*pipeline);
        const PipelineVariants& variants = *source.Variants();
        VariantValues values;
        values.stages[static_cast<u32>(pipeline == &compute ? ddi::ShaderKind::Compute
                                                            : ddi::ShaderKind::Pixel)] = {{2, 8, 32, 0, 7}};
        for (const u64 key : {1, 1, 2, 3}) EXPECT_EQ(variants.Find(key, values), nullptr);
        EXPECT_EQ(runtime.RunBackgroundWork(), 2u);
        EXPECT_EQ(pipeline == &compute ? u32{last.compute.entries.count}
                                       : u32{last.graphics.arrays.pixel.options.count},
                  1u);

        const PipelineState* variant = variants.Find(1, values);
        ASSERT_NE(variant, nullptr);
        EXPECT_EQ(&variant->Variants()->Source(), &source);
        EXPECT_NE(variant->StateHash(), source.StateHash());
        EXPECT_EQ(variants.Find(3, values), nullptr);
    }
}

TEST_F(VariantTest, IsNotBuiltForADestroyedPipelineState) {
    tracking.thresholds.fill(0);
    FinalOf(sim::GraphicsPipeline(app->device, signature));
    {
        const sim::GraphicsPipeline pipeline(app->device, signature);
        DriverObject(pipeline).Variants()->Find(1, {.stages = {{{{2, 8, 32, 0, 7}}}}});
    }
    EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
    EXPECT_EQ(sim::Compiler().Calls<&Entries::CompilePsStage>(), 2u) << "the quick program and the final one";
}

}  // namespace
}  // namespace state_test
