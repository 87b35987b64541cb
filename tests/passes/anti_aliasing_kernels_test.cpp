#include <deque>

#include "passes/anti_aliasing/kernels.h"
#include "passes/anti_aliasing/working_data.h"
#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/passes/references.h"
#include "tests/shader_check.h"

namespace passes_test {
namespace {

using namespace BRIVO::AuxPassA;
using ddi::Format;
using ddi::RootParameter;
using testing::Each;

constexpr u32 Untouched = 0xABCDABCD;

// The resources that the kernels use for an image, with their views in the expected order.
struct Surfaces {
    static constexpr u32 Writable = ddi::ResourceFlags::UnorderedAccess;
    static constexpr u32 GuardDwords = 4096;  // after each list

    Surfaces(const sim::Device& onDevice, const Image& image)
        : device(onDevice),
          pixels(image.width * image.height),
          target(device, sim::DescribeTexture(image.format, image.width, image.height, Writable)),
          edges(device, sim::DescribeTexture(Format::R8_UINT, (image.width + 1) / 2, image.height, Writable)),
          heads(device, sim::DescribeTexture(Format::R32_UINT, (image.width + 1) / 2, (image.height + 1) / 2,
                                             Writable)) {
        const bool isPacked = image.format == Format::R10G10B10A2_UNORM;
        views.SetTextureToWrite(0, target, isPacked ? Format::R32_UINT : WithoutSrgb(image.format));
        views.SetTextureToWrite(1, edges, Format::R8_UINT);
        AddList(2, pixels / 4, 1);
        AddList(3, (pixels + 3) / 6, 1);
        AddList(4, pixels / 2, 2);
        views.SetTextureToWrite(5, heads, Format::R32_UINT);
        views.SetBufferToWrite(6, arguments, {.count = ArgumentBuffer::Size / 4});
        views.SetTextureToRead(7, target, image.format);
        sim::WriteDwords(device, arguments, std::vector<u32>(ArgumentBuffer::Size / 4));
    }

    void AddList(u32 view, u32 count, u32 dwordsOfOne) {
        const std::vector<u32> contents(count * dwordsOfOne + GuardDwords, Untouched);
        const sim::Resource& list =
            lists.emplace_back(device, sim::DescribeBuffer(4 * contents.size(), Writable));
        sim::WriteDwords(device, list, contents);
        views.SetBufferToWrite(view, list, {.count = count, .stride = 4 * dwordsOfOne});
    }

    u32 Argument(u32 offset) const { return sim::ReadDwords(device, arguments)[offset / 4]; }

    const sim::Device& device;
    const u32 pixels;
    const sim::Resource target, edges, heads;
    enum List { Candidates, Quads, Records };
    std::deque<sim::Resource> lists;
    const sim::Resource arguments{device, sim::DescribeBuffer(ArgumentBuffer::Size, Writable)};
    const sim::ViewHeap views{device, 8};
};

class AntiAliasingKernelsTest : public sim::ApplicationTest {
  protected:
    static constexpr ddi::DescriptorRange Ranges[] = {
        {.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 7},
        {.type = ddi::DescriptorRangeType::ShaderResources, .count = 1, .tableOffset = 7},
    };
    static constexpr RootParameter Table{.type = RootParameter::DescriptorTable,
                                         .table = {std::size(Ranges), Ranges}};

    void Dispatch(const Surfaces& surfaces, std::span<const u32> code, u32 x, u32 y, u32 z = 1) {
        const sim::ComputePipeline pipeline(app->device, signature, code);
        const sim::CommandList list = NewList();
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        surfaces.views.Bind(list);
        list.Call(slot::SetComputeRootDescriptorTable, 0, surfaces.views.GpuStart());
        list.Call(slot::SetPipelineState, pipeline.state.Handle());
        list.Call(slot::Dispatch, x, y, z);
        Run(list);
    }

    void DispatchAsBuilt(const Surfaces& surfaces, Kernel kernel) {
        const std::vector<u32> groups = sim::ReadDwords(app->device, surfaces.arguments);
        Dispatch(surfaces, CodeOf(kernel), groups[0], groups[1], groups[2]);
    }

    static std::pair<Kernel, Kernel> KernelsFor(Format format) {
        if (format == Format::R16G16B16A16_FLOAT) return {Kernel::BlendWideRange, Kernel::ResolveWideRange};
        if (format == Format::R10G10B10A2_UNORM) return {Kernel::BlendLowRange, Kernel::ResolveToPackedWords};
        return {Kernel::BlendLowRange,
                WithoutSrgb(format) == format ? Kernel::ResolveLowRange : Kernel::ResolveToSrgb};
    }

    Image RunPass(const Surfaces& surfaces, Image image) {
        const auto [blend, resolve] = KernelsFor(image.format);
        sim::WriteTexels(app->device, surfaces.target, image.texels);
        Dispatch(surfaces, CodeOf(Kernel::DetectEdges), (image.width + DetectedSide - 1) / DetectedSide,
                 (image.height + DetectedSide - 1) / DetectedSide);
        Dispatch(surfaces, CodeOf(Kernel::BuildArguments), 2, 1);
        DispatchAsBuilt(surfaces, blend);
        recordsWanted = surfaces.Argument(ArgumentBuffer::RecordCounter);
        Dispatch(surfaces, CodeOf(Kernel::BuildArguments), 1, 2);
        DispatchAsBuilt(surfaces, resolve);
        image.texels = sim::ReadTexels(app->device, surfaces.target);
        return image;
    }
    Image RunPass(const Image& image) { return RunPass(Surfaces(app->device, image), image); }

    // Expects the result of the reference. Rounding may change a record by one step, but rarely does.
    static void ExpectReference(const Image& result, const Image& input) {
        const AntiAliased reference = AntiAlias(input);
        ASSERT_FALSE(reference.hasOverflowed);
        const u32 changed = CountDifferences(reference.image, input);
        EXPECT_GT(changed, 0u);
        EXPECT_TRUE(IsNear(result, reference.image, PackedStepOf(input.format)));
        EXPECT_LE(CountDifferences(result, reference.image), changed / 100);
    }

    const sim::RootSignature signature{app->device, {1, &Table}};
    u32 recordsWanted = 0;  // by the last pass
};

TEST_F(AntiAliasingKernelsTest, AreValidShaders) {
    for (u32 kernel = 0; kernel < KernelCount; ++kernel)
        EXPECT_TRUE(sim::IsValidShader(CodeOf(Kernel{kernel}))) << kernel;
}

TEST_F(AntiAliasingKernelsTest, EqualTheReferenceInEachMode) {
    for (const Format format : {Format::B8G8R8A8_UNORM, Format::R8G8B8A8_UNORM_SRGB,
                                Format::R16G16B16A16_FLOAT, Format::R10G10B10A2_UNORM}) {
        SCOPED_TRACE(static_cast<u32>(format));
        const double brightness = format == Format::R16G16B16A16_FLOAT ? 900 : 1;
        for (const Image& image :
             {Draw(Shapes(), format, 75, 57), Draw(Noise(0.09, brightness), format, 30, 29)})
            ExpectReference(RunPass(image), image);
    }
}

TEST_F(AntiAliasingKernelsTest, EqualTheReferenceOnLongEdges) {
    const Picture ragged = [](double x, double y) {
        const Color speck = Noise(0.04)(x, y);
        return speck[3] < 1 ? speck : Bands(0.09, 11, x > 45)(x, y);
    };
    const struct {
        const char* name;
        Picture picture;
        u32 width, height;
    } cases[] = {
        {"more jobs than a group can queue", Bands(1.0 / 30, 8), 211, 61},
        {"falling", Bands(-0.137, 9), 56, 31},
        {"steep", Bands(0.11, 9, true), 31, 56},
        {"steep the other way", Bands(-0.23, 9, true), 33, 41},
        {"longer than the kernel measures", Bands(0.0093, 9), 330, 14},
        {"ragged", ragged, 91, 66},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Image image = Draw(c.picture, Format::R16G16B16A16_FLOAT, c.width, c.height);
        EXPECT_GT(AntiAlias(image).longEdgeBlends, 100u);
        ExpectReference(RunPass(image), image);
    }
}

TEST_F(AntiAliasingKernelsTest, SlantedEdgesComeCloserToSixteenSamples) {
    for (const Picture& picture : {Bands(0.1, 9), Bands(-0.3, 9), Bands(0.17, 9, true)}) {
        const Image input = Draw(picture, Format::R8G8B8A8_UNORM, 48, 48);
        const Image ideal = Draw(picture, input.format, input.width, input.height, 4);
        const auto errorOf = [&](const Image& image) {
            double sum = 0;
            for (u32 i = 0; i < image.texels.size(); ++i) {
                const i32 x = i % image.width, y = i / image.width;
                sum += std::pow(image.At(x, y)[1] - ideal.At(x, y)[1], 2);
            }
            return sum;
        };
        EXPECT_LT(errorOf(RunPass(input)), errorOf(input) / 2);
    }
}

TEST_F(AntiAliasingKernelsTest, AnImageWithoutEdgesStaysAsItIs) {
    const Picture flat = [](double, double) { return Color{0.7, 0.6, 0.5, 1}; };
    const Picture gradient = [](double x, double y) { return Color{0.2 + x / 99, 0.9 - y / 99, 0.5, 0.5}; };
    for (const Image& image :
         {Draw(flat, Format::R8G8B8A8_UNORM, 2, 2), Draw(flat, Format::R10G10B10A2_UNORM, 29, 56),
          Draw(gradient, Format::R16G16B16A16_FLOAT, 61, 59)}) {
        EXPECT_EQ(RunPass(image).texels, image.texels);
        EXPECT_EQ(recordsWanted, 0u);
    }
}

TEST_F(AntiAliasingKernelsTest, FullListsLoseBlendsButHarmNothingAndTheNextFrameIsRight) {
    const Picture crowded = [](double x, double y) {
        return y < 12 ? Noise(1)(x, y) : Bands(1.0 / 9, 2)(x, y);
    };
    const Image first = Draw(crowded, Format::R8G8B8A8_UNORM, 45, 37);
    const Surfaces surfaces(app->device, first);
    u32 maxRecordsWanted = 0;
    for (const Image& image : {first, Draw(Noise(1), first.format, first.width, first.height)}) {
        ASSERT_TRUE(AntiAlias(image).hasOverflowed);
        RunPass(surfaces, image);
        maxRecordsWanted = std::max(maxRecordsWanted, recordsWanted);

        // The head of each quad links to a record that exists, or to none.
        const auto expectSound = [&](u64 link) {
            EXPECT_TRUE(link == ~0u || (link & 0x3FFFFFF) < surfaces.pixels / 2);
        };
        const std::vector<u64> heads = sim::ReadTexels(app->device, surfaces.heads);
        const std::vector<u32> quads = sim::ReadDwords(app->device, surfaces.lists[Surfaces::Quads]);
        for (u32 i = 0; i < surfaces.Argument(ArgumentBuffer::ItemCount); ++i)
            expectSound(heads.at((quads[i] & 0xFFFF) * ((image.width + 1) / 2) + (quads[i] >> 16)));
        for (const sim::Resource& list : surfaces.lists) {
            const std::vector<u32> dwords = sim::ReadDwords(app->device, list);
            EXPECT_THAT(std::span(dwords).last(Surfaces::GuardDwords), Each(Untouched));
        }
        for (const u32 counter :
             {ArgumentBuffer::CandidateCounter, ArgumentBuffer::QuadCounter, ArgumentBuffer::RecordCounter})
            EXPECT_EQ(surfaces.Argument(counter), 0u);
    }
    EXPECT_GT(maxRecordsWanted, surfaces.pixels / 2);
    const Image next = Draw(Shapes(), first.format, first.width, first.height);
    ExpectReference(RunPass(surfaces, next), next);
}

TEST_F(AntiAliasingKernelsTest, OnlyTheNewest32RecordsOfAQuadCount) {
    constexpr u32 White = 0x780 | 0x780 << 11 | 0x3C0 << 22, Links = 40;
    Image image(Format::R16G16B16A16_FLOAT, 10, 10, [](u32, u32) { return Color{0.5, 0.5, 0.5, 0.25}; });
    const Surfaces surfaces(app->device, image);
    std::vector<u32> records;
    for (u32 i = 0; i < Links; ++i)
        records.insert(records.end(), {i + 1 < Links ? i + 1 : ~0u, i == 31 || i == 32 ? White : 0});
    sim::WriteTexels(app->device, surfaces.target, image.texels);
    sim::WriteTexels(app->device, surfaces.heads, std::vector<u64>(25, 0));
    sim::WriteDwords(app->device, surfaces.lists[Surfaces::Records], records);
    sim::WriteDwords(app->device, surfaces.lists[Surfaces::Quads], {2 << 16 | 1});
    sim::WriteDwords(app->device, surfaces.arguments, {1, 1, 1, 1});
    DispatchAsBuilt(surfaces, Kernel::ResolveLowRange);

    Image result = image;
    result.texels = sim::ReadTexels(app->device, surfaces.target);
    image.Set(4, 2, {1.0 / 32, 1.0 / 32, 1.0 / 32, 0.25});
    EXPECT_TRUE(IsNear(result, image));
}

TEST_F(AntiAliasingKernelsTest, NoChannelOfARecordSpillsIntoTheNext) {
    const Surfaces surfaces(app->device, Draw(Shapes(), Format::R8G8B8A8_UNORM, 2, 2));
    const auto shader = [] {
        Arguments.Store(0, LowRange.Pack(Float3(2, 0, 0)));
        Arguments.Store(4, WideRange.Pack(Float3(-1, -0.0f, 1e9f)));
    };
    Dispatch(surfaces, WriteShader(shader), 1, 1);
    EXPECT_EQ(surfaces.Argument(0), 0x7FFu);
    EXPECT_EQ(surfaces.Argument(4), 0x3DFu << 22);
}

}  // namespace
}  // namespace passes_test
