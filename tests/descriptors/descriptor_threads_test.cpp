#include <thread>

#include "ddi/format.h"
#include "sim/resource.h"
#include "tests/descriptors/descriptor_test.h"

namespace {

struct DescriptorThreadsTest : sim::DescriptorTest {};

// Every thread fills its part of two heaps. All of them use the same texture and the same border colors.
TEST_F(DescriptorThreadsTest, WriteViewsAndSamplersAtOnce) {
    constexpr u32 Threads = 8, Each = 200, Colors = 50;
    const sim::Resource texture(*device, sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 64, 64));
    const Heap views(*this, {sim::DescriptorHeapType::Views, Threads * Each, CpuVisible | GpuVisible});
    const Heap samplers(*this, {sim::DescriptorHeapType::Samplers, Threads * Each, CpuVisible | GpuVisible});
    const u64 firstView = views.CpuStart(), firstSampler = samplers.CpuStart();

    std::vector<std::thread> threads;
    for (u32 thread = 0; thread < Threads; ++thread) {
        threads.emplace_back([&, thread] {
            for (u32 i = 0; i < Each; ++i) {
                const u32 slot = thread * Each + i;
                const ddi::ShaderResourceViewDescription view{.resource = texture.Handle(),
                                                              .format = ddi::Format::R8G8B8A8_UNORM,
                                                              .dimension = ddi::ViewDimension::Texture2D,
                                                              .texture2D = {.mipCount = 1, .arraySize = 1}};
                device->Call(slot::CreateShaderResourceView, &view, firstView + 64 * slot);
                const ddi::SamplerDescription sampler{
                    .addressU = ddi::TextureAddressMode::Border,
                    .borderColor = {static_cast<f32>((i + thread) % Colors), 0.5f, 0, 1}};
                const ddi::CreateSamplerArguments arguments{&sampler};
                device->Call(slot::CreateSampler, &arguments, firstSampler + 16 * slot);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    const auto dword = [](u64 address) { return base::Load<u32>(reinterpret_cast<const void*>(address)); };
    std::map<u32, u32> colors;  // by the offset of the border color
    for (u32 slot = 0; slot < Threads * Each; ++slot) {
        ASSERT_EQ(dword(firstView + 64 * slot), dword(firstView));
        const u32 color = (slot % Each + slot / Each) % Colors;
        const auto [known, isNew] = colors.emplace(dword(firstSampler + 16 * slot + 8), color);
        ASSERT_EQ(known->second, color);
    }
    EXPECT_EQ(colors.size(), Colors);
    EXPECT_THAT(Errors(), testing::IsEmpty());
}

}  // namespace
