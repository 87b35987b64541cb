#include "passes/sharpening_kernels.h"

#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/passes/references.h"
#include "tests/shader_check.h"
#include "tests/target_views.h"

namespace passes_test {
namespace {

using namespace BRIVO::AuxPassB;
using ddi::Format;
using ddi::RootParameter;

class SharpeningKernelsTest : public sim::ApplicationTest {
  protected:
    enum Parameter : u32 { Views, Strength };
    static constexpr ddi::DescriptorRange Ranges[] = {
        {.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 2},
        {.type = ddi::DescriptorRangeType::ShaderResources, .count = 2, .tableOffset = 2},
    };
    static constexpr RootParameter Parameters[] = {
        {.type = RootParameter::DescriptorTable, .table = {std::size(Ranges), Ranges}},
        {.type = RootParameter::Constants, .use = {0, 0, 1}},
    };

    Image Sharpen(Image image, f32 strength) {
        const sim::Device& device = app->device;
        const Format storage = WithoutSrgb(image.format);
        const auto description = sim::DescribeTexture(image.format, image.width, image.height,
                                                      ddi::ResourceFlags::UnorderedAccess);
        const sim::Resource target(device, description), intermediate(device, description);
        sim::WriteTexels(device, target, image.texels);
        const sim::ViewHeap views(device, 4);
        views.SetTextureToWrite(0, target, storage);
        views.SetTextureToWrite(1, intermediate, storage);
        views.SetTextureToRead(2, target, image.format);
        views.SetTextureToRead(3, intermediate, storage);

        const sim::RootSignature signature(device, {std::size(Parameters), Parameters});
        const Kernel first = storage == image.format ? Kernel::Sharpen : Kernel::SharpenAndEncode;
        const sim::ComputePipeline pipelines[] = {{device, signature, CodeOf(first)},
                                                  {device, signature, CodeOf(Kernel::CopyBack)}};
        const sim::CommandList list = NewList();
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        list.Call(slot::SetComputeRoot32BitConstant, Strength, std::bit_cast<u32>(strength), 0);
        views.Bind(list);
        list.Call(slot::SetComputeRootDescriptorTable, Views, views.GpuStart());
        for (const sim::ComputePipeline& pipeline : pipelines) {
            list.Call(slot::SetPipelineState, pipeline.state.Handle());
            list.Call(slot::Dispatch, (image.width + GroupSide - 1) / GroupSide,
                      (image.height + GroupSide - 1) / GroupSide, 1);
            sim::AwaitUnorderedAccess(list);
        }
        Run(list);
        image.texels = sim::ReadTexels(device, target);
        return image;
    }
};

TEST_F(SharpeningKernelsTest, AreValidShaders) {
    for (u32 kernel = 0; kernel < KernelCount; ++kernel)
        EXPECT_TRUE(sim::IsValidShader(CodeOf(Kernel{kernel}))) << kernel;
}

TEST_F(SharpeningKernelsTest, EqualTheReference) {
    const struct {
        Format format;
        u32 width, height;
        f32 strength;
        double brightness;
    } cases[] = {
        {Format::R8G8B8A8_UNORM, 45, 33, 0, 1},         {Format::B8G8R8A8_UNORM, 31, 67, 1, 1},
        {Format::R8G8B8A8_UNORM_SRGB, 33, 21, 0.5f, 1}, {Format::R10G10B10A2_UNORM, 70, 9, 1, 1},
        {Format::R16G16B16A16_FLOAT, 37, 35, 0.5f, 3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.width << " x " << c.height);
        const Image image = Draw(Noise(0.9, c.brightness), c.format, c.width, c.height);
        const Image sharpened = Sharpen(image, c.strength);
        EXPECT_TRUE(IsNear(sharpened, Sharpened(image, c.strength)));
        EXPECT_GT(CountDifferences(sharpened, image), image.texels.size() / 2);
    }
}

}  // namespace
}  // namespace passes_test
