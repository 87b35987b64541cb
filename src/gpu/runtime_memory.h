#pragma once

#include <atomic>
#include <memory>

#include "ddi/adapter.h"
#include "gpu/hardware_switches.h"
#include "gpu/range_heap.h"
#include "siblings/skm.h"

namespace BRIVO {

// Parts of the GPU's address space that commands address from a base of their own. If the runtime does not
// map allocations, they are ranges of the process's address space.
enum class AddressRange { Instructions, DynamicState };

// Allocations with the lowest priority are evicted first.
enum class ResidencyPriority : u32 { Low = 0x50000000, Normal = 0x78000000, High = 0xA0000000 };

// A device's access to GPU memory: the runtime's callbacks in the form that the device's interface needs, a
// paging queue and the memory-layout module. The functions return the runtime's results. Those that map
// memory or make it resident wait until that is complete.
class RuntimeMemory {
  public:
    struct Host {
        u64 runtimeDevice;
        const ddi::KernelCallbacks* kernel;
        const ddi::CoreLayerCallbacks* coreLayer;
        ddi::DdiVersion version;
        siblings::SkmClient* layouts;
        const ddi::FrontEndAdapterBlock* block;
        const HardwareSwitches* switches;
    };

    explicit RuntimeMemory(const Host& host);
    ~RuntimeMemory();
    RuntimeMemory(const RuntimeMemory&) = delete;
    RuntimeMemory& operator=(const RuntimeMemory&) = delete;

    [[nodiscard]] HRESULT AllocateGpuMemory(const siblings::SkmResourceInfo& layout,
                                            ResidencyPriority priority, u64 runtimeResource, u32* allocation,
                                            bool overridesPriority = false) const;
    HRESULT FreeGpuMemory(u32 allocation) const;
    HRESULT DeallocateResource(u64 runtimeResource) const;
    [[nodiscard]] HRESULT Lock(u32 allocation, void** data) const;
    HRESULT Unlock(u32 allocation) const;
    // Sets the paging queue in `request`, and returns the address and the paging fence value there.
    [[nodiscard]] HRESULT MapGpuVirtualAddress(ddi::MapGpuAddressArguments* request) const;
    [[nodiscard]] HRESULT MakeResident(u32 allocation, u64* pagingFenceValue) const;
    HRESULT Evict(u32 allocation) const;
    HRESULT WaitForPagingFence(u64 value) const;

    // Whether the runtime maps allocations into an address space of the GPU. Otherwise the GPU uses the
    // addresses of the process.
    bool MapsGpuAddresses() const { return host_.switches->mapsGpuAddresses; }
    ddi::AddressWindow Window(AddressRange range) const;
    // The addresses for an allocation that belongs to neither AddressRange.
    ddi::AddressWindow WindowFor(const siblings::SkmResourceInfo& layout) const;
    // The heap of a range; null if the runtime maps allocations.
    RangeHeap* SystemMemory(AddressRange range) const {
        return range == AddressRange::Instructions ? instructionHeap_.get() : dynamicStateHeap_.get();
    }

    u64 RuntimeDevice() const { return host_.runtimeDevice; }
    const ddi::KernelCallbacks& Kernel() const { return *host_.kernel; }
    const ddi::CoreLayerCallbacks& CoreLayer() const { return *host_.coreLayer; }
    siblings::SkmClient& Layouts() const { return *host_.layouts; }
    const ddi::FrontEndAdapterBlock& Block() const { return *host_.block; }
    u32 PagingQueue() const { return pagingQueue_.pagingQueue; }
    u32 PagingFence() const { return pagingQueue_.fence; }
    const volatile u64* PagingFenceValue() const { return pagingQueue_.fenceValue; }

  private:
    bool UsesCoreLayer() const { return host_.version.AllocatesThroughCoreLayer(); }
    HRESULT Deallocate(const ddi::DeallocateArguments& request) const;
    HRESULT FinishPaging(HRESULT result, u64 pagingFenceValue) const;

    Host host_;
    std::unique_ptr<RangeHeap> instructionHeap_;
    std::unique_ptr<RangeHeap> dynamicStateHeap_;
    ddi::CreatePagingQueueArguments pagingQueue_{};
};

}  // namespace BRIVO
