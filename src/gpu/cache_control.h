#pragma once

#include <array>

#include "gpu/memory_usage.h"

namespace BRIVO {

// The cache-control values of an adapter, queried once from the memory-layout module.
class CacheControl {
  public:
    // The order in which the module is queried. If a code occurs twice, its first value counts.
    static constexpr std::array<u32, 44> Usages = {
        44, 45, 46, 73, 74, 75, 49, 52, 78, 55, 51, 32, 31, 54, 56, 69, 71, 66, 72, 29,  47,  43,
        65, 68, 67, 1,  6,  48, 49, 35, 36, 37, 38, 40, 42, 41, 35, 50, 81, 79, 28, 242, 243, 62};

    CacheControl() = default;
    template <class Ask>  // u32(u32 usage)
    explicit CacheControl(Ask&& ask) {
        for (std::size_t i = 0; i < Usages.size(); ++i) values_[i] = ask(Usages[i]);
    }

    // The 7 bits that GPU commands and surface states hold. Bit 0 is set for protected memory.
    u32 operator[](MemoryUsage usage) const { return values_[Index[static_cast<u32>(usage)]] & 0x7F; }
    u32 Of(MemoryUsage usage, bool isProtected) const {
        return ((*this)[usage] & ~1u) | (isProtected ? 1 : 0);
    }

  private:
    static constexpr std::array<u8, 256> Index = [] {
        std::array<u8, 256> index{};
        for (std::size_t i = Usages.size(); i-- > 0;) index[Usages[i]] = static_cast<u8>(i);
        return index;
    }();
    std::array<u32, Usages.size()> values_{};
};

}  // namespace BRIVO
