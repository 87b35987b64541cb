#include "core/device.h"
#include "tests/entry/device_test.h"

namespace BRIVO {
namespace {

using DebugBufferAllocatorTest = sim::DeviceTest;

TEST_F(DebugBufferAllocatorTest, FreesWhatItHandedOut) {
    auto& inside = ObjectFromHandle<Device>(device->Handle());
    KRT::UMDInterface::IDebugBufferAllocator& allocator = inside.rayTracingDebugBuffers;
    struct {
        u64 handle, gpuAddress, cpuAddress;
    } first{}, second{}, nothing{1, 1, 1};
    for (auto* buffer : {&first, &second}) {
        ASSERT_TRUE(allocator.Allocate(&buffer->handle, &buffer->gpuAddress, &buffer->cpuAddress, 5000));
        const auto place = runtime.kernel.addresses.Find(buffer->gpuAddress & 0xFFFF'FFFF'FFFF);
        EXPECT_EQ(reinterpret_cast<u64>(place->memory), buffer->cpuAddress);
    }
    EXPECT_TRUE(allocator.Allocate(&nothing.handle, &nothing.gpuAddress, &nothing.cpuAddress, 0));
    EXPECT_EQ(nothing.handle | nothing.gpuAddress | nothing.cpuAddress, 0u);

    const auto countBuffers = [&inside] {
        int count = 0;
        inside.debugBuffers.ForEachBlock([&count](const InternalBuffer&) { ++count; });
        return count;
    };
    allocator.Free(first.handle + 1);
    allocator.Free(nothing.handle);
    EXPECT_EQ(countBuffers(), 2);
    allocator.Free(first.handle);
    EXPECT_EQ(countBuffers(), 1) << "the second is left to the device";
}

}  // namespace
}  // namespace BRIVO
