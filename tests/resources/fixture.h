#pragma once

#include "core/adapter.h"
#include "core/device.h"
#include "ddi/format.h"
#include "resources/heap.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/resource.h"
#include "tests/entry/device_test.h"

namespace BRIVO {

using ddi::Format;
using ddi::ResourceFlags;
using ddi::TextureLayout;
using sim::DescribeBuffer;
using sim::DescribeTexture;

inline constexpr u64 MiB = 1 << 20;

// A test that makes resources. No error may be left at its end.
class ResourceTest : public sim::DeviceTest {
  protected:
    explicit ResourceTest(const sim::FrontEnd& frontEnd = {}) : DeviceTest(frontEnd) { runtime.ClearLog(); }
    ~ResourceTest() override { EXPECT_THAT(Errors(), testing::IsEmpty()); }

    // The driver's own objects behind the handles.
    Device& DriverDevice() const { return ObjectFromHandle<Device>(device->Handle()); }
    static const Resource& DriverObject(const sim::Resource& resource) {
        return ObjectFromHandle<Resource>(resource.Handle());
    }
    // The byte at a GPU address.
    u8& Reach(u64 address) {
        std::lock_guard lock(runtime.kernel.mutex);
        return *runtime.kernel.Reach(address).memory;
    }

    sim::MemoryLayoutControl& layouts = sim::MemoryLayout();
};

}  // namespace BRIVO
