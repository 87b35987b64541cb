#pragma once

#include "ddi/descriptors.h"
#include "sim/device.h"
#include "sim/modules/video_control.h"
#include "sim/testing.h"

namespace device_test {

using BRIVO::HandleRecord;
using ddi::DescriptorHeapType;
inline constexpr u32 CpuVisible = ddi::DescriptorHeapDescription::CpuVisible;
inline constexpr u32 GpuVisible = ddi::DescriptorHeapDescription::GpuVisible;

// Calls a device-core entry. The arguments have the types that the entry takes.
template <class Result, class... Arguments>
Result Call(const sim::Device& device, std::size_t slot, Arguments... arguments) {
    return device.core.Entry<Result(HandleRecord*, Arguments...)>(slot)(device.Handle(), arguments...);
}

// A descriptor heap as the runtime makes and uses one.
class Heap {
  public:
    Heap(const sim::Device& device, const ddi::DescriptorHeapDescription& description)
        : device_(device),
          memory_(Call<std::size_t>(device, 42, &description)),
          result_(Call<HRESULT>(device, 43, &description, Handle())) {}
    ~Heap() {
        if (result_ == S_OK) Call<void>(device_, 44, Handle());
    }
    Heap(const Heap&) = delete;
    Heap& operator=(const Heap&) = delete;

    HRESULT Result() const { return result_; }
    HandleRecord* Handle() const { return memory_.Handle(); }
    u64 CpuStart() const { return Call<u64>(device_, 46, Handle()); }
    u64 GpuStart() const { return Call<u64>(device_, 47, Handle()); }

  private:
    const sim::Device& device_;
    sim::PrivateMemory memory_;
    HRESULT result_;
};

// A device with a working video module beside it.
class DescriptorTest : public testing::Test {
  protected:
    explicit DescriptorTest(sim::FrontEnd frontEnd = {}) : adapter(runtime, frontEnd), device(adapter) {
        sim::Video().Reset();
    }
    ~DescriptorTest() override { EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty()); }

    std::vector<HRESULT> TakeErrors() { return runtime.TakeErrors(device.RuntimeHandle()); }

    sim::Machine machine;
    sim::Runtime runtime;
    sim::Adapter adapter;
    sim::Device device;
};

}  // namespace device_test
