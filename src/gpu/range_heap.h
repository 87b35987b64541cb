#pragma once

#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/types.h"

namespace BRIVO {

// Address space of the process, reserved once and handed out page by page, for allocations that have the same
// address on GPU and CPU. Split into consecutive ranges.
class RangeHeap {
  public:
    explicit RangeHeap(std::initializer_list<u64> rangeSizes);
    RangeHeap(const RangeHeap&) = delete;
    RangeHeap& operator=(const RangeHeap&) = delete;

    // Returns whole pages of zeroed memory, at least `size` bytes; null if the range or the system has no
    // room for them, or if `size` is 0.
    u8* Allocate(u64 size, std::size_t range = 0);
    // Frees memory from Allocate; ignores any other address.
    void Free(u8* address);

    u64 Base() const { return reinterpret_cast<u64>(memory_.get()); }
    u64 Size() const { return size_; }

  private:
    struct Piece {
        u64 size;
        bool free;
    };
    using Range = std::map<u8*, Piece>;
    struct Release {
        u64 size;
        void operator()(u8* memory) const;
    };

    const u64 size_;
    const std::unique_ptr<u8, Release> memory_;
    std::mutex mutex_;
    std::vector<Range> ranges_;
};

}  // namespace BRIVO
