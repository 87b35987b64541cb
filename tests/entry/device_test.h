#pragma once

#include "sim/device.h"
#include "sim/modules/video_control.h"
#include "tests/fixture.h"

namespace sim {

// A device without any objects, whose adapter has loaded the video module.
class DeviceTest : public SimulatorTest {
  protected:
    explicit DeviceTest(const FrontEnd& frontEnd = {}) {
        Video().Reset();
        adapter.emplace(runtime, frontEnd);
        device.emplace(*adapter);
        EXPECT_EQ(adapter->LoadVideoModule(), S_OK);
    }

    ~DeviceTest() override {
        EXPECT_EQ(Video().strayCalls, 0) << "calls to a wrong slot of the video module";
    }

    std::vector<HRESULT> Errors() { return runtime.TakeErrors(device->RuntimeHandle()); }

    std::optional<Adapter> adapter;
    std::optional<Device> device;
};

}  // namespace sim
