#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"
#include "sim/slots.h"
#include "tests/entry/device_test.h"

namespace sim {

using ddi::DescriptorHeapType;

class DescriptorTest : public DeviceTest {
  protected:
    using DeviceTest::DeviceTest;

    static constexpr u32 CpuVisible = ddi::DescriptorHeapDescription::CpuVisible;
    static constexpr u32 GpuVisible = ddi::DescriptorHeapDescription::GpuVisible;

    // A descriptor heap as the runtime makes and uses one.
    class Heap {
      public:
        Heap(DescriptorTest& test, const ddi::DescriptorHeapDescription& description)
            : test_(test),
              memory_(test.device->Call(slot::CalcPrivateDescriptorHeapSize, &description)),
              result_(test.device->Call(slot::CreateDescriptorHeap, &description, Handle())) {}
        ~Heap() {
            if (result_ == S_OK) test_.device->Call(slot::DestroyDescriptorHeap, Handle());
        }
        Heap(const Heap&) = delete;
        Heap& operator=(const Heap&) = delete;

        HRESULT Result() const { return result_; }
        BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }
        u64 CpuStart() const {
            return test_.device->Call(slot::GetCpuDescriptorHandleForHeapStart, Handle());
        }
        u64 GpuStart() const {
            return test_.device->Call(slot::GetGpuDescriptorHandleForHeapStart, Handle());
        }

      private:
        DescriptorTest& test_;
        PrivateMemory memory_;
        HRESULT result_;
    };

    template <class T>
    T GpuRead(u64 address) {
        const auto place = runtime.kernel.addresses.Find(address);
        EXPECT_TRUE(place) << "nothing at " << std::hex << address;
        return place ? base::Load<T>(place->memory) : T{};
    }
    u64 DynamicStateBase() {
        const auto& memory = BRIVO::ObjectFromHandle<BRIVO::Device>(device->Handle()).memory;
        return memory.Window(BRIVO::AddressRange::DynamicState).base;
    }
};

}  // namespace sim
