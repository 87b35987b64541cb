#include "base/bytes.h"
#include "entry/device.h"
#include "tests/device/descriptor_test.h"

namespace {

using namespace device_test;

struct DescriptorHeapTest : DescriptorTest {
    // What the GPU finds at an address.
    u32 GpuDword(u64 address) {
        const auto place = runtime.kernel.addresses.Find(address);
        return place ? base::Load<u32>(place->memory) : 0xDEADBEEF;
    }
};

TEST_F(DescriptorHeapTest, ViewsLieBehindNullSurfacesForEverySampleCount) {
    const Heap heap(device, {DescriptorHeapType::Views, 10, CpuVisible | GpuVisible});
    ASSERT_EQ(heap.Result(), S_OK);
    const u64 base = heap.GpuStart() >> 32 << 12;
    ASSERT_EQ(static_cast<u32>(heap.GpuStart()), 320u);
    for (u32 i = 0; i < 5; ++i) {
        EXPECT_EQ(GpuDword(base + 64 * i), 0xE31D4000u);
        EXPECT_EQ(GpuDword(base + 64 * i + 16), 8 * i);
        EXPECT_EQ(GpuDword(base + 64 * i + 28), 0x09770000u);
    }
    // The tenth view, written by the CPU and read by the GPU.
    base::Store<u32>(reinterpret_cast<void*>(heap.CpuStart()), 9 * 64 + 60, 0x12345678);
    EXPECT_EQ(GpuDword(base + 320 + 9 * 64 + 60), 0x12345678u);
}

TEST_F(DescriptorHeapTest, SamplersAreFoundFromTheDynamicStateBase) {
    const Heap heap(device, {DescriptorHeapType::Samplers, 100, CpuVisible | GpuVisible});
    base::Store<u32>(reinterpret_cast<void*>(heap.CpuStart()), 99 * 16, 0x12345678);
    const auto& memory = BRIVO::ObjectFromHandle<BRIVO::Device>(device.Handle()).memory;
    const u64 base = memory.Window(BRIVO::AddressRange::DynamicState).base;
    EXPECT_EQ(GpuDword(base + heap.GpuStart() + 99 * 16), 0x12345678u);
}

TEST_F(DescriptorHeapTest, IsRefused) {
    EXPECT_EQ(Heap(device, {DescriptorHeapType::Views, 0, 0}).Result(), E_INVALIDARG);
    EXPECT_EQ(Heap(device, {DescriptorHeapType::Count, 1, 0}).Result(), E_INVALIDARG);
    EXPECT_EQ(Heap(device, {DescriptorHeapType::Views, 0x100001, 0}).Result(), E_OUTOFMEMORY);
    EXPECT_EQ(Heap(device, {DescriptorHeapType::DepthStencils, 0xFFFFFFFF, 0}).Result(), E_OUTOFMEMORY);
}

}  // namespace
