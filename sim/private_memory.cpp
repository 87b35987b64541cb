#include <cstdio>
#include <cstdlib>

#include "sim/function_table.h"

namespace sim {

namespace {

constexpr std::size_t GuardBytes = 64;
constexpr u8 Untouched = 0xCD;  // not 0, because the driver must not rely on cleared memory

}  // namespace

PrivateMemory::PrivateMemory(std::size_t size)
    : bytes_(static_cast<u8*>(::operator new(size + GuardBytes)), Free{size}) {
    std::fill_n(bytes_.get(), size + GuardBytes, Untouched);
}

void PrivateMemory::Free::operator()(u8* memory) const {
    const u8* guard = memory + size;
    if (std::count(guard, guard + GuardBytes, Untouched) != GuardBytes) {
        std::fprintf(
            stderr,
            "The driver has written past the end of the %zu bytes of private memory that it requested.\n",
            size);
        std::abort();
    }
    ::operator delete(memory);
}

}  // namespace sim
