#include "sim/gpu/opencl/launch.h"

// Linked into every kernel: runs the work-items of a group, each on a stack of its own so that it can wait at
// a barrier, and checks their loads and stores. The sanitizers of the process never see this code.

using namespace sim::opencl;

// Defined by the linker. The kernel's constants lie before its variables, which are its local memory.
extern "C" [[gnu::visibility("hidden")]] u8 __ehdr_start[], __bss_start[], _end[];
// The linker's name for the kernel, whatever its parameters are.
extern "C" void Kernel(u64, u64, u64, u64, u64, u64, double, double, double, double, double, double, double,
                       double, HostArguments::Stack);

namespace {

enum class Waits : u8 { ForNothing, ForSubGroup, ForWorkGroup, HasEnded };

struct WorkItem {
    void* stackPointer;
    Waits waits;
    u32 subGroupFirst;
    u32 subGroupSize;
    // The values that the item offers to the others of its sub-group. Calls alternate between the two places,
    // because an item may reach the next call while others still read the value of the last one.
    u64 offers[2];
    u32 calls;
};

struct Group {
    const Launch* launch;
    void* schedulerStackPointer;
    u32 current;
    KernelFault fault;
    // The memory that may be accessed: the bound buffers, the running item's stack and local memory.
    HostRange ranges[MaxArguments + 2];
    u32 rangeCount;
    WorkItem items[MaxWorkItems];
};
[[gnu::section(".data")]] Group group;

WorkItem& Current() {
    return group.items[group.current];
}

[[gnu::naked, gnu::noinline]] void SwitchStack(void** /* save */, void* /* next */) {
    asm("push %rbp; push %rbx; push %r12; push %r13; push %r14; push %r15;"
        "mov %rsp, (%rdi); mov %rsi, %rsp;"
        "pop %r15; pop %r14; pop %r13; pop %r12; pop %rbx; pop %rbp; ret");
}

void Wait(Waits waits) {
    Current().waits = waits;
    SwitchStack(&Current().stackPointer, group.schedulerStackPointer);
}

// Does not return.
[[gnu::cold]] void Fail(KernelFault::Kind kind, HostRange access = {}) {
    group.fault = {kind, group.current, access};
    Wait(Waits::HasEnded);
}

void RunWorkItem() {
    const auto& [i, r, stack] = group.launch->arguments;
    Kernel(i[0], i[1], i[2], i[3], i[4], i[5], r[0], r[1], r[2], r[3], r[4], r[5], r[6], r[7], stack);
    Wait(Waits::HasEnded);
}

HostRange RangeOf(const u8* start, const u8* end) {
    return {reinterpret_cast<u64>(start), static_cast<u64>(end - start)};
}

HostRange StackOf(u32 item) {
    return {reinterpret_cast<u64>(group.launch->stacks) + item * StackBytes, StackBytes};
}

// Sets up the item's stack as if SwitchStack had been called just before RunWorkItem.
void Prepare(u32 item, u32 subGroupFirst, u32 subGroupSize) {
    constexpr u32 SavedRegisters = 6;
    void** top = reinterpret_cast<void**>(StackOf(item).start + StackBytes);
    top[-2] = reinterpret_cast<void*>(RunWorkItem);
    group.items[item] = {top - 2 - SavedRegisters, Waits::ForNothing, subGroupFirst, subGroupSize, {}, {}};
}

// Runs each item up to its next wait. False after a fault.
bool Step(u32 first, u32 count) {
    for (u32 item = first; item < first + count; ++item) {
        group.current = item;
        group.ranges[group.launch->bufferCount] = StackOf(item);
        SwitchStack(&group.schedulerStackPointer, Current().stackPointer);
        if (group.fault.kind != KernelFault::None) return false;
    }
    return true;
}

bool WaitsAlike(u32 item, u32 other) {
    if (group.items[item].waits == group.items[other].waits) return true;
    group.fault = {KernelFault::MissedBarrier, item, {}};
    return false;
}

// Runs a sub-group up to the next barrier of the work-group, or to the end. No other sub-group runs
// meanwhile, so a kernel that lacks a barrier gets wrong numbers.
bool RunSubGroup(u32 first) {
    const u32 count = group.items[first].subGroupSize;
    do {
        if (!Step(first, count)) return false;
        for (u32 item = first; item < first + count; ++item) {
            if (!WaitsAlike(item, first)) return false;
        }
    } while (group.items[first].waits == Waits::ForSubGroup);
    return WaitsAlike(first, 0);
}

void Start(const Launch& launch) {
    group.launch = &launch;
    group.fault = {};
    for (u32 i = 0; i < launch.bufferCount; ++i) group.ranges[i] = launch.buffers[i];
    group.ranges[launch.bufferCount + 1] = RangeOf(__bss_start, _end);
    group.rangeCount = launch.bufferCount + 2;
    // Local memory is undefined when a group starts. As floating-point numbers, these bytes are NaNs.
    for (u8* byte = __bss_start; byte != _end; ++byte) *byte = 0xFF;

    for (u32 first = 0, end = 0; first < launch.itemCount; first = end) {
        while (end < launch.itemCount && launch.items[end].subGroup == launch.items[first].subGroup) ++end;
        for (u32 item = first; item < end; ++item) Prepare(item, first, end - first);
    }
}

bool Holds(HostRange range, HostRange access) {
    const u64 offset = access.start - range.start;
    return offset < range.size && access.size <= range.size - offset;
}

// Records an access if it is to a buffer. The ranges after the buffers are the stack and local memory.
[[gnu::always_inline]] inline void Note(KernelFault::Kind kind, u32 range, HostRange access) {
    if (range >= group.launch->bufferCount) return;
    const u64 start = access.start - group.ranges[range].start, end = start + access.size;
    for (u64 dword = start / 4; dword * 4 < end; ++dword) group.launch->notes[range][dword] |= kind;
}

[[gnu::always_inline]] inline void Check(KernelFault::Kind kind, const void* address, u64 size) {
    const HostRange access{reinterpret_cast<u64>(address), size};
    for (u32 i = 0; i < group.rangeCount; ++i) {
        if (Holds(group.ranges[i], access)) return Note(kind, i, access);
    }
    const bool readsConstant = kind == KernelFault::Read && Holds(RangeOf(__ehdr_start, _end), access);
    if (!readsConstant && size != 0) Fail(kind, access);
}

u32 Dimension(const u32 (&values)[3], u32 dimension, u32 beyond) {
    return dimension < 3 ? values[dimension] : beyond;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] KernelFault RunWorkGroup(const Launch* launch) {
    Start(*launch);
    do {
        for (u32 first = 0; first < launch->itemCount; first += group.items[first].subGroupSize) {
            if (!RunSubGroup(first)) return group.fault;
        }
    } while (group.items[0].waits != Waits::HasEnded);
    return {};
}

extern "C" [[gnu::visibility("default")]] u64 LocalMemoryBytes() {
    return RangeOf(__bss_start, _end).size;
}

// The compiler inserts calls to these before each load and store, and to set and copy blocks of memory.

#define CHECKS(SIZE)                                                    \
    extern "C" void __asan_load##SIZE##_noabort(const void* address) {  \
        Check(KernelFault::Read, address, SIZE);                        \
    }                                                                   \
    extern "C" void __asan_store##SIZE##_noabort(const void* address) { \
        Check(KernelFault::Write, address, SIZE);                       \
    }
CHECKS(1)
CHECKS(2)
CHECKS(4)
CHECKS(8)
CHECKS(16)

extern "C" void __asan_loadN_noabort(const void* address, u64 size) {
    Check(KernelFault::Read, address, size);
}

extern "C" void __asan_storeN_noabort(const void* address, u64 size) {
    Check(KernelFault::Write, address, size);
}

extern "C" void* memset(void* destination, int value, std::size_t size) {
    Check(KernelFault::Write, destination, size);
    for (u64 i = 0; i < size; ++i) static_cast<u8*>(destination)[i] = static_cast<u8>(value);
    return destination;
}

extern "C" void* memmove(void* destination, const void* source, std::size_t size) {
    Check(KernelFault::Read, source, size);
    Check(KernelFault::Write, destination, size);
    u8* to = static_cast<u8*>(destination);
    const u8* from = static_cast<const u8*>(source);
    if (to < from) {
        for (u64 i = 0; i < size; ++i) to[i] = from[i];
    } else {
        for (u64 i = size; i-- > 0;) to[i] = from[i];
    }
    return destination;
}

extern "C" void* memcpy(void* destination, const void* source, std::size_t size) {
    return memmove(destination, source, size);
}

// The processor converts only floats to half precision.
extern "C" u16 __truncdfhf2(double value) {
    using Floats [[gnu::vector_size(16)]] = float;
    return static_cast<u16>(__builtin_ia32_vcvtps2ph(Floats{static_cast<float>(value)}, 0)[0]);
}

// The work-item functions. C++ mangles their names as OpenCL C does.

u32 get_work_dim() {
    return 3;
}
u64 get_local_id(u32 dimension) {
    return Dimension(group.launch->items[group.current].localId, dimension, 0);
}
u64 get_local_size(u32 dimension) {
    return Dimension(group.launch->localSize, dimension, 1);
}
u64 get_group_id(u32 dimension) {
    return Dimension(group.launch->groupId, dimension, 0);
}
u64 get_num_groups(u32 dimension) {
    return Dimension(group.launch->groupCount, dimension, 1);
}
u64 get_global_id(u32 dimension) {
    return get_group_id(dimension) * get_local_size(dimension) + get_local_id(dimension);
}
u64 get_global_size(u32 dimension) {
    return get_num_groups(dimension) * get_local_size(dimension);
}
u64 get_global_offset(u32) {
    return 0;
}
u64 get_local_linear_id() {
    return group.current;
}
u32 get_sub_group_id() {
    return group.launch->items[group.current].subGroup;
}
u32 get_sub_group_local_id() {
    return group.current - Current().subGroupFirst;
}
u32 get_sub_group_size() {
    return Current().subGroupSize;
}
u32 get_max_sub_group_size() {
    return group.launch->subGroupSize;
}
u32 get_num_sub_groups() {
    return group.launch->items[group.launch->itemCount - 1].subGroup + 1;
}

// builtins.cl implements barriers and the functions of whole groups with these.

extern "C" void OfferAndWait(bool inWorkGroup, u64 value) {
    WorkItem& item = Current();
    if (!inWorkGroup) item.offers[++item.calls % 2] = value;
    Wait(inWorkGroup ? Waits::ForWorkGroup : Waits::ForSubGroup);
}

extern "C" u64 OfferOf(u32 member) {
    const WorkItem& item = Current();
    if (member >= item.subGroupSize) Fail(KernelFault::NoSuchItem);
    return group.items[item.subGroupFirst + member].offers[item.calls % 2];
}
