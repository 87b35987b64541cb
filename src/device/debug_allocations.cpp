#include "device/debug_allocations.h"

#include "cmdlist/command_allocator.h"
#include "resources/heap.h"
#include "state/descriptor_heap.h"

namespace BRIVO {

namespace {

using ddi::HandleType;

struct Memory {
    u32 allocation;
    bool hasLayout;
    u64 gpuAddress;
    u64 size;
    u64 offset = 0;
};

Memory MemoryOf(const InternalBuffer& buffer) {
    return {buffer.allocation, buffer.layout != nullptr, buffer.gpuAddress, buffer.size};
}

class Report {
  public:
    Report(ddi::DebugAddressRange* ranges, u32 rangeRoom, ddi::DebugAllocation* allocations,
           u32 allocationRoom)
        : ranges_(ranges),
          allocations_(allocations),
          isCounting_(ranges == nullptr && allocations == nullptr),
          rangeRoom_(ranges != nullptr ? rangeRoom : 0),
          allocationRoom_(allocations != nullptr ? allocationRoom : 0) {}

    void Add(const Memory& memory) {
        if (memory.allocation == 0 && !memory.hasLayout) return;
        if (isCounting_) {
            ++rangeCount;
            if (memory.allocation != 0) ++allocationCount;
            return;
        }
        if (rangeCount < rangeRoom_)
            ranges_[rangeCount++] = {0, memory.gpuAddress, memory.gpuAddress + memory.size};
        if (allocationCount < allocationRoom_)
            allocations_[allocationCount++] = {0, memory.allocation, memory.offset, memory.size};
    }

    u32 rangeCount = 0;
    u32 allocationCount = 0;

  private:
    ddi::DebugAddressRange* ranges_;
    ddi::DebugAllocation* allocations_;
    const bool isCounting_;
    const u32 rangeRoom_;
    const u32 allocationRoom_;
};

void ReportNothing(const HandleRecord* handle, Report&) {
    ObjectFromHandle<void*>(handle);
}

void ReportAllocator(const HandleRecord* handle, Report& report) {
    for (const GpuPool* pool : ObjectFromHandle<CommandAllocator>(handle).Pools())
        pool->ForEachBlock([&](const InternalBuffer& block) { report.Add(MemoryOf(block)); });
}

void ReportDescriptorHeap(const HandleRecord* handle, Report& report) {
    report.Add(MemoryOf(ObjectFromHandle<DescriptorHeap>(handle).Storage()));
}

void ReportHeap(const HandleRecord* handle, Report& report) {
    const auto& heap = ObjectFromHandle<Heap>(handle);
    report.Add({heap.Allocation(), heap.Layout() != nullptr, heap.GpuAddress(), heap.Size()});
}

void ReportResource(const HandleRecord* handle, Report& report) {
    const auto& resource = ObjectFromHandle<Resource>(handle);
    report.Add({resource.Allocation(), true, resource.GpuAddress(), resource.Size()});
}

// A placed resource has no allocation of its own: it shares that of the buffer which spans its heap.
void ReportPlacedResource(const HandleRecord* handle, Report& report) {
    const auto& resource = ObjectFromHandle<Resource>(handle);
    const Resource* buffer = resource.PlacedIn();
    if (buffer == nullptr) return ReportResource(handle, report);
    report.Add(
        {buffer->Allocation(), true, resource.GpuAddress(), resource.Size(), resource.PlacementOffset()});
}

constexpr struct {
    u32 type;
    void (*report)(const HandleRecord* handle, Report& report);
} kReporters[] = {
    {HandleType::CommandAllocator, ReportAllocator},
    {HandleType::CommandAllocator2, ReportAllocator},
    {HandleType::WithoutMemory22, ReportNothing},
    {HandleType::WithoutMemory23, ReportNothing},
    {HandleType::DescriptorHeap, ReportDescriptorHeap},
    {HandleType::Heap, ReportHeap},
    {HandleType::Resource, ReportResource},
    {HandleType::PlacedResource, ReportPlacedResource},
};

}  // namespace

void GetDebugAllocationInfo(Device&, ddi::TypedHandle object, u32* rangeCount, ddi::DebugAddressRange* ranges,
                            u32* allocationCount, ddi::DebugAllocation* allocations) {
    Report report(ranges, *Require(rangeCount), allocations, *Require(allocationCount));
    for (const auto& reporter : kReporters) {
        if (reporter.type != object.type) continue;
        reporter.report(object.handle, report);
        *rangeCount = report.rangeCount;
        *allocationCount = report.allocationCount;
    }
}

}  // namespace BRIVO
