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

// What is left to copy of the source or destination ranges. Skips empty ranges.
class RangeWalk {
  public:
    RangeWalk(u32 count, const u64* starts, const u32* sizes, u32 descriptorSize)
        : count_(count), starts_(starts), sizes_(sizes), descriptorSize_(descriptorSize) {
        EnterNextRange();
    }

    bool IsAtEnd() const { return bytesLeft_ == 0; }
    u64 BytesLeftInRange() const { return bytesLeft_; }
    u64 Address() const {
        if (address_ == 0) Throw(E_INVALIDARG);
        return address_;
    }
    void Advance(u64 bytes) {
        address_ += bytes;
        bytesLeft_ -= bytes;
        if (bytesLeft_ == 0) EnterNextRange();
    }

  private:
    void EnterNextRange() {
        for (; bytesLeft_ == 0 && next_ != count_; ++next_) {
            address_ = starts_ != nullptr ? starts_[next_] : 0;
            bytesLeft_ = u64{sizes_ != nullptr ? sizes_[next_] : 1} * descriptorSize_;
        }
    }

    const u32 count_;
    const u64* const starts_;
    const u32* const sizes_;
    const u32 descriptorSize_;
    u32 next_ = 0;  // the range after the current one
    u64 address_ = 0;
    u64 bytesLeft_ = 0;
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
    RangeWalk destination(destinationCount, destinationStarts, destinationSizes, size);
    RangeWalk source(sourceCount, sourceStarts, sourceSizes, size);
    if (destination.IsAtEnd() || source.IsAtEnd()) return;
    DescriptorCopier copier;
    while (!destination.IsAtEnd() && !source.IsAtEnd()) {
        const u64 bytes = std::min(destination.BytesLeftInRange(), source.BytesLeftInRange());
        copier.CopyDescriptorBytes(destination.Address(), source.Address(), bytes);
        destination.Advance(bytes);
        source.Advance(bytes);
    }
    video.Tell<void>(destinationCount, destinationStarts, destinationSizes, sourceCount, sourceStarts,
                     sourceSizes, heapType);
}

}  // namespace BRIVO
