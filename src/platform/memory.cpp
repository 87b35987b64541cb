#include "platform/memory.h"

#include <sys/mman.h>

#include <atomic>

#include "platform/control.h"

namespace platform {

namespace {

constexpr int Unbacked = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

std::atomic<u64> reserved = 0;

}  // namespace

void* ReserveMemory(std::size_t size) {
    void* address = mmap(nullptr, size, PROT_NONE, Unbacked, -1, 0);
    if (address == MAP_FAILED) return nullptr;
    reserved += size;
    return address;
}

bool CommitMemory(void* address, std::size_t size) {
    return mprotect(address, size, PROT_READ | PROT_WRITE) == 0;
}

void DecommitMemory(void* address, std::size_t size) {
    // A new mapping over the old one gives the pages back; committed again, they are zero.
    mmap(address, size, PROT_NONE, Unbacked | MAP_FIXED, -1, 0);
}

void ReleaseMemory(void* address, std::size_t size) {
    if (munmap(address, size) == 0) reserved -= size;
}

u64 control::ReservedMemory() {
    return reserved;
}

}  // namespace platform
