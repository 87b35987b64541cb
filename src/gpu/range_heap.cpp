#include "gpu/range_heap.h"

#include <iterator>
#include <numeric>

#include "base/bytes.h"
#include "base/failure.h"
#include "platform/memory.h"

namespace BRIVO {

RangeHeap::RangeHeap(std::initializer_list<u64> rangeSizes)
    : size_(std::accumulate(rangeSizes.begin(), rangeSizes.end(), u64{0})),
      memory_(static_cast<u8*>(platform::ReserveMemory(size_)), {size_}) {
    if (memory_ == nullptr) throw Exception(E_OUTOFMEMORY);
    u8* base = memory_.get();
    for (const u64 size : rangeSizes) {
        ranges_.push_back({{base, {size, true}}});
        base += size;
    }
}

void RangeHeap::Release::operator()(u8* memory) const {
    platform::ReleaseMemory(memory, size);
}

u8* RangeHeap::Allocate(u64 size, std::size_t index) {
    if (size == 0 || size > size_) return nullptr;
    size = base::AlignUp(size, platform::PageSize);
    u8* address = nullptr;
    {
        std::lock_guard lock(mutex_);
        Range& range = ranges_[index];
        for (auto piece = range.rbegin(); piece != range.rend() && address == nullptr; ++piece) {
            auto& [start, state] = *piece;
            if (!state.free || state.size < size) continue;
            address = start;
            if (state.size > size) range.emplace(start + size, Piece{state.size - size, true});
            state = {size, false};
        }
    }
    if (address != nullptr && !platform::CommitMemory(address, size)) {
        Free(address);
        return nullptr;
    }
    return address;
}

void RangeHeap::Free(u8* address) {
    std::lock_guard lock(mutex_);
    for (Range& range : ranges_) {
        auto piece = range.find(address);
        if (piece == range.end() || piece->second.free) continue;
        // Still under the lock: once the pages are free, another thread can get them.
        platform::DecommitMemory(address, piece->second.size);
        piece->second.free = true;
        if (const auto next = std::next(piece); next != range.end() && next->second.free) {
            piece->second.size += next->second.size;
            range.erase(next);
        }
        if (piece != range.begin()) {
            if (const auto previous = std::prev(piece); previous->second.free) {
                previous->second.size += piece->second.size;
                range.erase(piece);
            }
        }
        return;
    }
}

}  // namespace BRIVO
