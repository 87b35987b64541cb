#pragma once

#include "sim/device.h"
#include "sim/modules/video_control.h"
#include "tests/fixture.h"

namespace sim {

// A device with nothing made on it, whose adapter has loaded the video module.
class DeviceTest : public SimulatorTest {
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

    std::vector<HRESULT> Errors() { return runtime.TakeErrors(device->RuntimeHandle()); }

    std::optional<Adapter> adapter;
    std::optional<Device> device;
};

}  // namespace sim
