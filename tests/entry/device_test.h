#pragma once

#include "sim/device.h"
#include "sim/modules/video_control.h"
#include "sim/testing.h"

namespace sim {

// A device whose adapter has loaded the video module. Everything must have been given back at the end.
class DeviceTest : public testing::Test {
  protected:
    explicit DeviceTest(const FrontEnd& frontEnd = {}) {
        Video().Reset();
        adapter.emplace(runtime, frontEnd);
        device.emplace(*adapter);
        constexpr u32 AnyVideoTable = 4;
        std::array<void*, 8> table;
        EXPECT_EQ(adapter->Call(&ddi::AdapterTable::FillDdiTable, AnyVideoTable, table.data(), sizeof table,
                                0u, u64{0}),
                  S_OK);
    }
    ~DeviceTest() override {
        device.reset();
        adapter.reset();
        ExpectQuiet(runtime);
    }

    std::vector<HRESULT> Errors() { return runtime.TakeErrors(device->RuntimeHandle()); }

    Machine machine;
    Runtime runtime;
    std::optional<Adapter> adapter;
    std::optional<Device> device;
};

}  // namespace sim
