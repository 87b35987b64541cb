#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <vector>

#include "base/types.h"
#include "bench/bench.h"

namespace bench {

// The floor for a call that writes `Bytes` bytes: an empty driver, whose table slot only copies as many. It
// reuses the same memory, so that its cost does not depend on the number of repetitions.
template <std::size_t Bytes>
Subject CopyThroughSlot() {
    struct alignas(64) Block {
        std::array<u8, Bytes> bytes;
    };
    constexpr std::size_t Blocks = 1024;
    auto memory = std::make_shared<std::vector<Block>>(Blocks);
    return {.run = [=](std::size_t n) {
        static constexpr Block Source{{1}};
        auto* slot = +[](Block* to, const Block* from) { std::memcpy(to, from, Bytes); };
        DoNotOptimize(slot);
        while (n--) slot(&(*memory)[n % Blocks], &Source);
    }};
}

}  // namespace bench
