#include "entry/device/debug_allocations.h"

#include "cmdlist/command_allocator.h"
#include "cmdlist/query/query_heap.h"
#include "descriptors/descriptor_heap.h"
#include "pipeline/command_signature.h"
#include "pipeline/compute_pipeline_state.h"
#include "pipeline/graphics_pipeline_state.h"
#include "queue/command_queue.h"
#include "resources/heap.h"

namespace BRIVO {

namespace {

using ddi::HandleType;

struct DebugMemory {
    u32 allocation;
    bool hasLayout;
    u64 gpuAddress;
    u64 size;
    u64 offset = 0;
};

// Some GPU addresses of the driver's own memory count from the base of a window.
DebugMemory MemoryOf(const InternalBuffer& buffer, const ddi::AddressWindow& window) {
    return {buffer.allocation, buffer.layout != nullptr, window.base + buffer.gpuAddress, buffer.size};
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

    void Add(const DebugMemory& memory) {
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

void ReportNothing(const Device&, const HandleRecord* handle, Report&) {
    Require(handle);
}

void ReportPool(const GpuPool& pool, Report& report) {
    const ddi::AddressWindow window = pool.Window();
    pool.ForEachBlock([&](const InternalBuffer& block) { report.Add(MemoryOf(block, window)); });
}

void ReportQueue(const Device&, const HandleRecord* handle, Report& report) {
    ReportPool(ObjectFromHandle<CommandQueue>(handle).InternalMemory(), report);
}

void ReportAllocator(const Device&, const HandleRecord* handle, Report& report) {
    for (const GpuPool* pool : ObjectFromHandle<CommandAllocator>(handle).ListedPools())
        ReportPool(*pool, report);
}

// Several programs share an allocation, so only this one's part is reported.
void ReportProgram(const ProgramMemory& memory, const ProgramMemory::Place& place, Report& report) {
    if (place.block == nullptr) return;
    report.Add({place.block->allocation, place.block->layout != nullptr,
                memory.Window().base + place.gpuAddress, place.size,
                place.gpuAddress - place.block->gpuAddress});
}

void ReportPipelineState(const Device& device, const HandleRecord* handle, Report& report) {
    const auto& pipeline = ObjectFromHandle<PipelineState>(handle);
    const auto reportPlaces = [&](const ProgramPlaces& places) {
        ReportProgram(device.programs, places.code, report);
        ReportProgram(device.programData, places.data, report);
    };
    if (pipeline.mode.kind == PipelineKind::Compute)
        return reportPlaces(static_cast<const ComputePipelineState&>(pipeline).Places());
    const auto& graphics = static_cast<const GraphicsPipelineState&>(pipeline);
    for (const Stage stage : Stages) reportPlaces(graphics.PlacesOf(stage));
    for (const GpuPool::Owned& buffer : graphics.WorkBuffers()) {
        if (buffer != nullptr) report.Add(MemoryOf(*buffer, device.workBuffers.Window()));
    }
}

// The signature's template is not in GPU memory, and not reported.
void ReportCommandSignature(const Device& device, const HandleRecord* handle, Report& report) {
    using enum CommandSignature::Variant;
    const auto& signature = ObjectFromHandle<CommandSignature>(handle);
    if (!signature.HasKernel()) return;
    for (const auto variant : {General, SwappedDispatch, VertexAndPixel}) {
        if (signature.HasKernel(variant))
            ReportProgram(device.programs, signature.KernelOf(variant).kernel.code, report);
    }
    report.Add(MemoryOf(signature.DescriptorMemory(), WindowOf(device.memory, MemoryKind::DynamicState)));
}

void ReportDescriptorHeap(const Device& device, const HandleRecord* handle, Report& report) {
    const auto& heap = ObjectFromHandle<DescriptorHeap>(handle);
    const bool holdsSamplers = heap.Type() == ddi::DescriptorHeapType::Samplers;
    report.Add(MemoryOf(heap.Storage(), holdsSamplers ? device.memory.Window(AddressRange::DynamicState)
                                                      : ddi::AddressWindow{}));
}

void ReportHeap(const Device&, const HandleRecord* handle, Report& report) {
    const auto& heap = ObjectFromHandle<Heap>(handle);
    report.Add({heap.Allocation(), heap.Layout() != nullptr, heap.GpuAddress(), heap.Size()});
}

void ReportResource(const Device&, const HandleRecord* handle, Report& report) {
    const auto& resource = ObjectFromHandle<Resource>(handle);
    report.Add({resource.Allocation(), true, resource.GpuAddress(), resource.Size()});
}

void ReportQueryHeap(const Device& device, const HandleRecord* handle, Report& report) {
    const QueryHeap* heap = QueryHeapOrNull(handle);
    if (heap == nullptr) return ReportResource(device, handle, report);
    report.Add(MemoryOf(heap->Storage(), WindowOf(device.memory, MemoryKind::Buffer)));
}

// A placed resource has no allocation of its own: it shares that of the buffer which spans its heap.
void ReportPlacedResource(const Device& device, const HandleRecord* handle, Report& report) {
    const auto& resource = ObjectFromHandle<Resource>(handle);
    const Resource* buffer = resource.PlacedIn();
    if (buffer == nullptr) return ReportResource(device, handle, report);
    report.Add(
        {buffer->Allocation(), true, resource.GpuAddress(), resource.Size(), resource.PlacementOffset()});
}

constexpr struct {
    u32 type;
    void (*report)(const Device& device, const HandleRecord* handle, Report& report);
} Reporters[] = {
    {HandleType::CommandQueue, ReportQueue},
    {HandleType::CommandAllocator, ReportAllocator},
    {HandleType::CommandPool, ReportAllocator},
    {HandleType::PipelineState, ReportPipelineState},
    {HandleType::CommandList, ReportNothing},
    {HandleType::Fence, ReportNothing},
    {HandleType::DescriptorHeap, ReportDescriptorHeap},
    {HandleType::Heap, ReportHeap},
    {HandleType::QueryHeap, ReportQueryHeap},
    {HandleType::CommandSignature, ReportCommandSignature},
    {HandleType::Resource, ReportPlacedResource},
};

}  // namespace

void GetDebugAllocationInfo(Device& device, ddi::TypedHandle object, u32* rangeCount,
                            ddi::DebugAddressRange* ranges, u32* allocationCount,
                            ddi::DebugAllocation* allocations) {
    Report report(ranges, *Require(rangeCount), allocations, *Require(allocationCount));
    for (const auto& reporter : Reporters) {
        if (reporter.type != object.type) continue;
        reporter.report(device, object.handle, report);
        *rangeCount = report.rangeCount;
        *allocationCount = report.allocationCount;
    }
}

}  // namespace BRIVO
