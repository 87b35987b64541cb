#include "platform/control.h"
#include "tests/descriptors/descriptor_test.h"

namespace {

using sim::DescriptorHeapType;

struct DescriptorHeapTest : sim::DescriptorTest {};

TEST_F(DescriptorHeapTest, ViewsFollowNullSurfacesForEverySampleCount) {
    constexpr u32 Count = 1024;  // these fill whole pages, so rounding leaves no room for the null surfaces
    const Heap heap(*this, {DescriptorHeapType::Views, Count, CpuVisible | GpuVisible});
    ASSERT_EQ(heap.Result(), S_OK);
    const u64 base = heap.GpuStart() >> 32 << 12;
    EXPECT_EQ(static_cast<u32>(heap.GpuStart()), 320u);
    for (u32 i = 0; i < 5; ++i) {
        const std::array<u32, 16> nothing = {0xE31D4000, 0, 0, 0, 8 * i, 0, 0, 0x09770000};
        EXPECT_EQ((GpuRead<std::array<u32, 16>>(base + 64 * i)), nothing);
    }
    ASSERT_TRUE(runtime.kernel.addresses.Find(base + 320 + Count * 64 - 1));
    base::Store<u32>(reinterpret_cast<void*>(heap.CpuStart()), Count * 64 - 4, 0x12345678);
    EXPECT_EQ(GpuRead<u32>(base + 320 + Count * 64 - 4), 0x12345678u);
}

TEST_F(DescriptorHeapTest, SamplerHandlesCountFromTheDynamicStateBase) {
    const Heap heap(*this, {DescriptorHeapType::Samplers, 100, CpuVisible | GpuVisible});
    ASSERT_EQ(heap.Result(), S_OK);
    base::Store<u32>(reinterpret_cast<void*>(heap.CpuStart()), 99 * 16, 0x12345678);
    EXPECT_EQ(GpuRead<u32>(DynamicStateBase() + heap.GpuStart() + 99 * 16), 0x12345678u);
}

TEST_F(DescriptorHeapTest, TheRuntimeMakesHeapsResident) {
    runtime.ClearLog();
    const Heap views(*this, {DescriptorHeapType::Views, 10, GpuVisible});
    const Heap samplers(*this, {DescriptorHeapType::Samplers, 10, GpuVisible});
    EXPECT_EQ(runtime.CallCount("Allocate"), 2u);
    EXPECT_EQ(runtime.CallCount("MakeResident"), 0u);
}

TEST_F(DescriptorHeapTest, HeapsThatTheGpuNeverReadsAreProcessMemory) {
    runtime.ClearLog();
    for (const u32 type : {DescriptorHeapType::Views, DescriptorHeapType::Samplers,
                           DescriptorHeapType::RenderTargets, DescriptorHeapType::DepthStencils}) {
        const u32 flags = type == DescriptorHeapType::DepthStencils ? GpuVisible : 0;
        const Heap visible(*this, {type, 10, CpuVisible | flags});
        ASSERT_EQ(visible.Result(), S_OK);
        EXPECT_EQ(visible.CpuStart(), visible.GpuStart());
        EXPECT_EQ(Heap(*this, {type, 1, flags}).CpuStart(), 0u);
    }
    EXPECT_THAT(runtime.Calls(), testing::IsEmpty());
}

TEST_F(DescriptorHeapTest, IsRefusedIfEmptyUnknownOrTooLarge) {
    EXPECT_EQ(Heap(*this, {DescriptorHeapType::Views, 0, 0}).Result(), E_INVALIDARG);
    EXPECT_EQ(Heap(*this, {DescriptorHeapType::Count, 1, 0}).Result(), E_INVALIDARG);
    EXPECT_EQ(Heap(*this, {DescriptorHeapType::Views, 0x100001, GpuVisible}).Result(), E_OUTOFMEMORY);
    EXPECT_EQ(Heap(*this, {DescriptorHeapType::Views, 0x100001, 0}).Result(), S_OK)
        << "the GPU never reads it";
    // 4 GiB and a little more
    EXPECT_EQ(Heap(*this, {DescriptorHeapType::Samplers, 0x10000001, 0}).Result(), E_OUTOFMEMORY);
    EXPECT_EQ(device->Call(slot::GetDescriptorSizeInBytes, u32{DescriptorHeapType::Count}), 0u);
    EXPECT_EQ(device->Call(slot::GetCpuDescriptorHandleForHeapStart, nullptr), 0u);
    EXPECT_THAT(Errors(), testing::ElementsAre(E_INVALIDARG, E_INVALIDARG));
}

TEST_F(DescriptorHeapTest, ReleasesEverythingWhenACallFails) {
    sim::ForEachFailingCall([](sim::Runtime& failing) {
        const sim::Adapter otherAdapter(failing);
        const sim::Device other(otherAdapter);
        if (!other.IsCreated()) return;
        for (const u32 type : {DescriptorHeapType::Views, DescriptorHeapType::Samplers}) {
            const sim::PrivateMemory memory;
            const ddi::DescriptorHeapDescription description{type, 10, CpuVisible | GpuVisible};
            const HRESULT result = other.Call(slot::CreateDescriptorHeap, &description, memory.Handle());
            EXPECT_THAT(result, testing::AnyOf(S_OK, E_OUTOFMEMORY));
            EXPECT_EQ(memory.Handle()->object != nullptr, result == S_OK);
            other.Call(slot::DestroyDescriptorHeap, memory.Handle());
        }
    });
}

TEST_F(DescriptorHeapTest, SomeApplicationsStartWithNullViews) {
    platform::control::SetExecutablePath("C:\\Games\\rottr.exe");
    device.reset();
    adapter.reset();
    adapter.emplace(runtime);
    device.emplace(*adapter);
    const Heap heap(*this, {DescriptorHeapType::Views, 100, CpuVisible});
    for (u32 i = 0; i < 100; ++i) {
        const void* view = reinterpret_cast<const void*>(heap.CpuStart() + 64 * i);
        ASSERT_EQ(base::Load<u32>(view) >> 29, 7u) << i;
    }
}

}  // namespace
