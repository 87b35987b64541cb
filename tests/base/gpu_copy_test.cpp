#include "base/gpu_copy.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace {

TEST(GpuCopy, WritesExactlyTheRequestedBytesAtAnyAlignment) {
    constexpr u8 Untouched = 0xEE;
    constexpr std::size_t Large = 0x80001;
    std::vector<u8> source(Large + 64);
    std::iota(source.begin(), source.end(), u8{1});
    for (auto copy : {StreamCopyToGpuMemory, FastMemCopy}) {
        for (std::size_t length :
             {0, 1, 2, 3, 4, 7, 8, 9, 15, 16, 17, 63, 64, 65, 127, 128, 200, 300, 0x80001}) {
            for (std::size_t offset = 0; offset < 16; ++offset) {
                std::vector<u8> memory(length + 64, Untouched);
                std::vector<u8> expected = memory;
                std::copy_n(source.begin() + 3, length,
                            expected.begin() + static_cast<std::ptrdiff_t>(offset));
                copy(memory.data() + offset, source.data() + 3, length);
                ASSERT_EQ(memory, expected) << length << " bytes at " << offset;
            }
        }
    }
}

}  // namespace
