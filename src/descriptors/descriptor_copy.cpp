#include "descriptors/descriptor_copy.h"

#include <emmintrin.h>

#include <algorithm>

#include "base/gpu_copy.h"
#include "descriptors/descriptor_heap.h"

namespace BRIVO {

namespace {

// Copies the descriptors of one call. Long runs bypass the caches, unless they overlap. Short runs do not:
// GPU memory takes them just as fast, and those in other memory are soon copied again.
class DescriptorCopier {
  public:
    DescriptorCopier() = default;
    ~DescriptorCopier() {
        if (hasStreamed_) _mm_sfence();  // another thread may read the copies next
    }
    DescriptorCopier(const DescriptorCopier&) = delete;
    DescriptorCopier& operator=(const DescriptorCopier&) = delete;

    void CopyDescriptorBytes(u64 destination, u64 source, u64 size) {
        constexpr u64 WorthStreaming = 1024;
        void* to = reinterpret_cast<void*>(destination);
        const void* from = reinterpret_cast<const void*>(source);
        const u64 distance = destination > source ? destination - source : source - destination;
        if (size < WorthStreaming || distance < size) {
            std::memmove(to, from, size);
        } else {
            StreamCopyToGpuMemory(to, from, size);
            hasStreamed_ = true;
        }
    }

  private:
    bool hasStreamed_ = false;
};

// The position of a copy in its source or destination ranges. Skips empty ranges.
class RangeWalk {
  public:
    RangeWalk(u32 count, const u64* starts, const u32* sizes)
        : count_(count), starts_(starts), sizes_(sizes) {
        SkipEmpty();
    }

    bool IsAtEnd() const { return range_ == count_; }
    u32 LeftInRange() const { return Size() - used_; }
    u64 Address(u32 descriptorSize) const {
        if (starts_ == nullptr || starts_[range_] == 0) Throw(E_INVALIDARG);
        return starts_[range_] + u64{used_} * descriptorSize;
    }
    void Advance(u32 descriptors) {
        used_ += descriptors;
        if (used_ != Size()) return;
        used_ = 0;
        ++range_;
        SkipEmpty();
    }

  private:
    u32 Size() const { return sizes_ != nullptr ? sizes_[range_] : 1; }
    void SkipEmpty() {
        while (range_ != count_ && Size() == 0) ++range_;
    }

    const u32 count_;
    const u64* const starts_;
    const u32* const sizes_;
    u32 range_ = 0;
    u32 used_ = 0;  // how many descriptors of the range are copied already
};

}  // namespace

void CopyDescriptorsSimple(Device&, u32 count, u64 destination, u64 source, u32 heapType) {
    const u32 size = DescriptorSizeForHeapType(heapType);
    if (destination == 0 || source == 0) Throw(E_INVALIDARG);
    DescriptorCopier().CopyDescriptorBytes(destination, source, u64{count} * size);
}

void CopyDescriptors(Device&, VideoSlot video, u32 destinationCount, const u64* destinationStarts,
                     const u32* destinationSizes, u32 sourceCount, const u64* sourceStarts,
                     const u32* sourceSizes, u32 heapType) {
    const u32 size = DescriptorSizeForHeapType(heapType);
    RangeWalk destination(destinationCount, destinationStarts, destinationSizes);
    RangeWalk source(sourceCount, sourceStarts, sourceSizes);
    if (destination.IsAtEnd() || source.IsAtEnd()) return;
    DescriptorCopier copier;
    while (!destination.IsAtEnd() && !source.IsAtEnd()) {
        const u32 count = std::min(destination.LeftInRange(), source.LeftInRange());
        copier.CopyDescriptorBytes(destination.Address(size), source.Address(size), u64{count} * size);
        destination.Advance(count);
        source.Advance(count);
    }
    video.Tell<void>(destinationCount, destinationStarts, destinationSizes, sourceCount, sourceStarts,
                     sourceSizes, heapType);
}

}  // namespace BRIVO
