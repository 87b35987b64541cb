#include "sim/allocations.h"

#include <atomic>
#include <cstdlib>
#include <new>
#include <utility>

namespace sim {

namespace {

thread_local bool insideDriver = false;
std::atomic<u64> allocationCount = 0;
std::atomic<u64> untilFailure = 0;
std::atomic<bool> isWatched = false;
std::atomic<i64> growth = 0;

void Count(i64 change) {
    if (isWatched.load(std::memory_order_relaxed)) growth.fetch_add(change, std::memory_order_relaxed);
}

void* Allocate(std::size_t size, std::size_t alignment) {
    if (insideDriver) {
        allocationCount.fetch_add(1, std::memory_order_relaxed);
        if (untilFailure.load(std::memory_order_relaxed) != 0 && untilFailure.fetch_sub(1) == 1) {
            throw std::bad_alloc();
        }
    }
    const std::size_t rounded = (size + alignment - 1) / alignment * alignment;
    void* memory = alignment <= alignof(std::max_align_t) ? std::malloc(size != 0 ? size : 1)
                                                          : std::aligned_alloc(alignment, rounded);
    if (memory == nullptr) throw std::bad_alloc();
    Count(1);
    return memory;
}

void Free(void* memory) {
    if (memory != nullptr) Count(-1);
    std::free(memory);
}

}  // namespace

InsideDriver::InsideDriver(bool inside) : before_(std::exchange(insideDriver, inside)) {}

InsideDriver::~InsideDriver() {
    insideDriver = before_;
}

u64 TakeAllocationCount() {
    return allocationCount.exchange(0);
}

bool FailAllocation(u64 n) {
    return untilFailure.exchange(n) != 0;
}

AllocationWatch::AllocationWatch() {
    growth = 0;
    isWatched = true;
}

AllocationWatch::~AllocationWatch() {
    isWatched = false;
}

i64 AllocationWatch::Growth() const {
    return growth;
}

}  // namespace sim

// The other forms of new and delete go through these.
void* operator new(std::size_t size) {
    return sim::Allocate(size, 1);
}
void* operator new(std::size_t size, std::align_val_t alignment) {
    return sim::Allocate(size, static_cast<std::size_t>(alignment));
}
// Replaced too: the sanitizers' own version of this form does not call `operator new(size)`.
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    try {
        return operator new(size);
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
void operator delete(void* memory) noexcept {
    sim::Free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    sim::Free(memory);
}
void operator delete(void* memory, std::align_val_t) noexcept {
    sim::Free(memory);
}
void operator delete(void* memory, std::size_t, std::align_val_t) noexcept {
    sim::Free(memory);
}
