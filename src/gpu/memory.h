#pragma once

#include <optional>

#include "gpu/memory_usage.h"
#include "gpu/runtime_memory.h"

namespace BRIVO {

// The kinds of memory that the driver allocates for itself.
enum class MemoryKind : u8 {
    Buffer,                // for the GPU and the CPU; the pool sets its usage
    NormalPriorityBuffer,  // like `Buffer`, but with normal priority
    GpuBuffer,             // like `Buffer`, but without a CPU address if the runtime maps allocations
    Instructions,          // compiled programs and their scratch memory
    DynamicState,          // addressed from the dynamic-state base, as are the next three
    Constants,             // of shaders
    BorderColors,          // at the very start of the dynamic state
    Samplers,              // a heap of samplers; the runtime makes this kind and the next resident
    Views,                 // a heap of views, anywhere
    Cpu,                   // memory of the process, in whole pages
    CpuPage,               // the same, always one page
    CpuRecord,             // memory of the process, in steps of 32 bytes
};

inline constexpr u64 LargestAllocation = 0xFFFFF000;

// One allocation of the driver's own.
struct InternalBuffer {
    u32 allocation = 0;
    u64 gpuAddress = 0;  // from the base of the kind's address range, if it has one
    u8* cpuAddress = nullptr;
    u64 size = 0;  // at least the requested size
    siblings::SkmResourceInfo* layout = nullptr;
    u8* systemMemory = nullptr;
    u64 pagingFenceValue = 0;  // it is resident once the paging fence has this value
};

// All allocations that it includes are resident once the device's paging fence has this value.
struct ResidencyValue {
    u64 value = 0;
    void Include(const InternalBuffer& buffer) {
        if (buffer.pagingFenceValue > value) value = buffer.pagingFenceValue;
    }
    void Include(ResidencyValue other) {
        if (other.value > value) value = other.value;
    }
};

struct InternalBufferDeleter {
    const RuntimeMemory* memory;
    MemoryKind kind;
    void operator()(InternalBuffer* buffer) const noexcept;
};
using InternalBufferOwner = std::unique_ptr<InternalBuffer, InternalBufferDeleter>;

// `usage` is ignored except for `Buffer`, `NormalPriorityBuffer` and `GpuBuffer`. Any failure throws
// E_OUTOFMEMORY. A `priority` overrides that of the kind: nothing sets it yet.
InternalBufferOwner AllocateInternalBuffer(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage,
                                           u64 size, std::optional<ResidencyPriority> priority = {});

// The size to which the driver rounds an allocation. The memory-layout module may round it further.
u64 RoundedSize(MemoryKind kind, u64 size);

// Returns the address range for memory of this kind. `InternalBuffer::gpuAddress` counts from its start. If
// the kind has no range of its own, returns the whole address space.
ddi::AddressWindow WindowOf(const RuntimeMemory& memory, MemoryKind kind);

}  // namespace BRIVO
