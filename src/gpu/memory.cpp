#include "gpu/memory.h"

#include <algorithm>
#include <new>

#include "platform/memory.h"
#include "siblings/skm_allocation.h"

namespace BRIVO {

namespace {

using siblings::SkmFlags0;
using siblings::SkmFlags2;
using siblings::SkmFlags3;

constexpr u64 LowDynamicStateEnd = 16u << 20;

// How a kind of memory is allocated.
struct KindRow {
    MemoryUsage usage = MemoryUsage::Unspecified;  // if unspecified, that of the pool
    std::optional<AddressRange> range;             // GPU addresses count from its start
    bool lowPart = false;                          // in the low part of the range, for border colors
    u64 protection = 1;
    ResidencyPriority priority = ResidencyPriority::High;
    bool cpuVisible = true;
    bool resident = true;
    u64 heapStep = 0;  // not 0 for memory of the process: its alignment, and the unit of its size
};

constexpr KindRow Kinds[] = {
    /* Buffer */ {},
    /* NormalPriorityBuffer */ {.priority = ResidencyPriority::Normal},
    /* GpuBuffer */ {.cpuVisible = false},
    /* Instructions */
    {.usage = MemoryUsage::Instructions, .range = AddressRange::Instructions, .protection = 3},
    /* DynamicState */ {.usage = MemoryUsage::DynamicState, .range = AddressRange::DynamicState},
    /* Constants */ {.usage = MemoryUsage::IndirectObjects, .range = AddressRange::DynamicState},
    /* BorderColors */
    {.usage = MemoryUsage::DynamicState, .range = AddressRange::DynamicState, .lowPart = true},
    /* Samplers */
    {.usage = MemoryUsage::DynamicState, .range = AddressRange::DynamicState, .resident = false},
    /* Views */ {.usage = MemoryUsage::SurfaceStates, .resident = false},
    /* Cpu */ {.heapStep = platform::PageSize},
    /* CpuPage */ {.heapStep = platform::PageSize},
    /* CpuRecord */ {.heapStep = 32},
};
static_assert(std::size(Kinds) == static_cast<std::size_t>(MemoryKind::CpuRecord) + 1);

const KindRow& RowOf(MemoryKind kind) {
    return Kinds[static_cast<std::size_t>(kind)];
}

// Describes a plain buffer to the memory-layout module.
siblings::SkmLayoutDescription DescribeBuffer(MemoryKind kind, MemoryUsage usage, u64 size) {
    siblings::SkmLayoutDescription description{
        .resourceType = siblings::SkmResourceType::Buffer,
        .format = siblings::SkmFormatCode::Bits8,
        .flags0 = SkmFlags0::OfDriver,
        .flags2 = SkmFlags2::CpuCacheable | SkmFlags2::Linear | SkmFlags2::MainSurface |
                  (kind == MemoryKind::GpuBuffer ? SkmFlags2::NotCpuVisible : 0),
        .flags3 = SkmFlags3::UncompressedPolicy | (RowOf(kind).resident ? 0 : SkmFlags3::ResidentOnRequest),
        .usage = static_cast<u32>(usage),
        .width = size,
        .height = 1,
        .depth = 1,
        .arraySize = 1,
    };
    if (RowOf(kind).usage != MemoryUsage::Unspecified) return description;
    if (usage == MemoryUsage::PerformanceCounters) description.flags0 = SkmFlags0::Measurements;
    if (usage == MemoryUsage::Timestamps)
        description.flags0 = SkmFlags0::Measurements | SkmFlags0::Timestamps;
    if (usage == MemoryUsage::ContextSave) description.baseAlignment = 0x40000;
    return description;
}

void OrOutOfMemory(HRESULT result) {
    if (Failed(result)) throw Exception(E_OUTOFMEMORY);
}

ddi::AddressWindow MappingWindow(const RuntimeMemory& memory, const KindRow& row,
                                 const siblings::SkmResourceInfo& layout) {
    if (!row.range) return memory.WindowFor(layout);
    const ddi::AddressWindow window = memory.Window(*row.range);
    if (row.range == AddressRange::Instructions) return window;
    const u64 border = window.base + LowDynamicStateEnd;
    if (row.lowPart) return {window.base, std::min<u64>(border, window.end)};
    return {border, window.end};
}

void Map(const RuntimeMemory& memory, const KindRow& row, InternalBuffer& buffer) {
    const ddi::AddressWindow window = MappingWindow(memory, row, *buffer.layout);
    ddi::MapGpuAddressArguments request{
        .minimum = window.base,
        .maximum = window.end,
        .allocation = buffer.allocation,
        .sizeInPages = base::AlignUp(buffer.size, platform::PageSize) / platform::PageSize,
        .protection = row.protection,
        .driverProtection = siblings::GetCachePolicyIndex(*buffer.layout),
    };
    OrOutOfMemory(memory.MapGpuVirtualAddress(&request));
    buffer.gpuAddress = request.address;
}

void Lock(const RuntimeMemory& memory, InternalBuffer& buffer) {
    void* data = nullptr;
    OrOutOfMemory(memory.Lock(buffer.allocation, &data));
    buffer.cpuAddress = static_cast<u8*>(data);
}

void AllocateFromHeap(const KindRow& row, u64 size, InternalBuffer& buffer) {
    const std::align_val_t alignment{row.heapStep};
    buffer.cpuAddress = static_cast<u8*>(::operator new(size, alignment));
    buffer.gpuAddress = reinterpret_cast<u64>(buffer.cpuAddress);
    buffer.size = size;
}

void AllocateFromRuntime(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage, u64 size,
                         std::optional<ResidencyPriority> priority, InternalBuffer& buffer) {
    const KindRow& row = RowOf(kind);
    siblings::SkmLayoutDescription description =
        DescribeBuffer(kind, row.usage != MemoryUsage::Unspecified ? row.usage : usage, size);
    if (RangeHeap* heap = row.range ? memory.SystemMemory(*row.range) : nullptr) {
        description.width = base::AlignUp(size, platform::PageSize);
        const bool secondPart = row.range == AddressRange::DynamicState && !row.lowPart;
        buffer.systemMemory = heap->Allocate(size, secondPart ? 1 : 0);
        if (buffer.systemMemory == nullptr) throw Exception(E_OUTOFMEMORY);
        description.systemMemory = reinterpret_cast<u64>(buffer.systemMemory);
        description.systemMemorySize = description.width;
        description.flags2 |= SkmFlags2::SystemMemory;
    }
    buffer.layout = siblings::CreateLayout(memory.Layouts(), description).release();
    buffer.size = siblings::GetAllocationSize(*buffer.layout);
    OrOutOfMemory(memory.AllocateGpuMemory(*buffer.layout, priority.value_or(row.priority), 0,
                                           &buffer.allocation, priority.has_value()));
    if (memory.MapsGpuAddresses()) {
        Map(memory, row, buffer);
    } else {
        Lock(memory, buffer);
        buffer.gpuAddress = reinterpret_cast<u64>(buffer.cpuAddress);
    }
    buffer.gpuAddress -= WindowOf(memory, kind).base;
    if (row.resident) OrOutOfMemory(memory.MakeResident(buffer.allocation, &buffer.pagingFenceValue));
    if (row.cpuVisible && buffer.cpuAddress == nullptr) Lock(memory, buffer);
}

// Also frees what a failed allocation has left behind.
void FreeInternalBuffer(const RuntimeMemory& memory, const KindRow& row, const InternalBuffer& buffer) {
    if (row.heapStep != 0) return ::operator delete(buffer.cpuAddress, std::align_val_t{row.heapStep});
    if (buffer.cpuAddress != nullptr) memory.Unlock(buffer.allocation);
    if (buffer.allocation != 0) memory.FreeGpuMemory(buffer.allocation);
    if (buffer.layout != nullptr) siblings::LayoutDeleter{}(buffer.layout);
    if (buffer.systemMemory != nullptr) memory.SystemMemory(*row.range)->Free(buffer.systemMemory);
}

}  // namespace

u64 RoundedSize(MemoryKind kind, u64 size) {
    if (kind == MemoryKind::CpuPage) return platform::PageSize;
    const u64 step = RowOf(kind).heapStep;
    return step != 0 && size <= LargestAllocation ? base::AlignUp(size, step) : size;
}

ddi::AddressWindow WindowOf(const RuntimeMemory& memory, MemoryKind kind) {
    const std::optional<AddressRange> range = RowOf(kind).range;
    return range ? memory.Window(*range) : ddi::AddressWindow{0, ~u64{0}};
}

InternalBufferOwner AllocateInternalBuffer(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage,
                                           u64 size, std::optional<ResidencyPriority> priority) {
    if (size > LargestAllocation) throw Exception(E_OUTOFMEMORY);
    InternalBufferOwner buffer(new InternalBuffer, {&memory, kind});
    if (RowOf(kind).heapStep != 0) {
        AllocateFromHeap(RowOf(kind), size, *buffer);
    } else {
        AllocateFromRuntime(memory, kind, usage, size, priority, *buffer);
    }
    return buffer;
}

void InternalBufferDeleter::operator()(InternalBuffer* buffer) const noexcept {
    FreeInternalBuffer(*memory, RowOf(kind), *buffer);
    delete buffer;
}

}  // namespace BRIVO
