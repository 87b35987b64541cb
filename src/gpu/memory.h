#pragma once

#include <optional>

#include "gpu/memory_usage.h"
#include "gpu/runtime_memory.h"

namespace BRIVO {

// The kinds of memory that the driver allocates for itself.
enum class MemoryKind : u8 {
    Buffer,        // GPU and CPU; what for, the pool says
    ModestBuffer,  // the same at ordinary priority
    GpuBuffer,     // the same without a CPU address where the runtime maps allocations
    Instructions,  // compiled programs and their scratch memory
    DynamicState,  // addressed from the dynamic-state base, as are the next three
    Constants,     // of shaders
    BorderColors,  // at the very start of that range
    Samplers,      // a heap of them; the runtime makes it and the next resident
    Views,         // a heap of them, anywhere
    Cpu,           // heap memory in whole pages
    CpuPage,       // always one page
    CpuRecord,     // heap memory in steps of 32 bytes
};

inline constexpr u64 LargestAllocation = 0xFFFFF000;

// One allocation of the driver's own.
struct InternalBuffer {
    u32 allocation = 0;
    u64 gpuAddress = 0;  // from the base of the kind's address range, if it has one
    u8* cpuAddress = nullptr;
    u64 size = 0;  // never less than was asked for
    siblings::SkmResourceInfo* layout = nullptr;
    u8* systemMemory = nullptr;
    u64 pagingFenceValue = 0;  // from which on it is resident
};

// The value of the device's paging fence from which on all of some allocations are resident.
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

// Kinds of a fixed purpose have their own usage. Throws E_OUTOFMEMORY whatever failed.
// A `priority` overrides that of the kind: nothing sets it yet.
InternalBufferOwner AllocateInternalBuffer(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage,
                                           u64 size, std::optional<ResidencyPriority> priority = {});

// What an allocation of `size` bytes comes to before anybody rounds it further.
u64 RoundedSize(MemoryKind kind, u64 size);

// The address range that GPU addresses of this kind count from; from 0 without an end when there is none.
ddi::AddressWindow WindowOf(const RuntimeMemory& memory, MemoryKind kind);

}  // namespace BRIVO
