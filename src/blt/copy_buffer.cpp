#include "blt/copy_buffer.h"

#include "blt/copy_piece.h"
#include "blt/layout_surface.h"

namespace BRIVO {

namespace {

constexpr u32 WideElement = 16;

struct BufferCopySegment {
    u64 offset;  // from the first byte of the copy
    u32 width;
    u32 rows;
    u32 elementSize;

    Area Whole() const { return {0, 0, width, rows}; }
};

// Cuts a run of elements into rectangles, whose heights are multiples of 4 if possible: the GPU draws four
// rows at once.
template <class Draw>
void ForEachSegment(u64 offset, u64 elements, u32 elementSize, Draw&& draw) {
    constexpr u32 RowGroup = 4;
    while (elements != 0) {
        BufferCopySegment segment{offset, static_cast<u32>(elements), 1, elementSize};
        if (elements > RowGroup * LargestTarget) {
            segment.width = LargestTarget;
            segment.rows = static_cast<u32>(
                std::min<u64>(elements / LargestTarget / RowGroup * RowGroup, LargestTarget));
        } else if (elements >= RowGroup) {
            segment.width /= RowGroup;
            segment.rows = RowGroup;
        }
        draw(segment);
        elements -= segment.width * segment.rows;
        offset += u64{segment.width} * segment.rows * elementSize;
    }
}

// One of the two buffers, from the first byte of the copy on.
struct Side {
    Side(const Resource& buffer, u64 offset)
        : address(buffer.GpuAddress() + offset), cacheControl(CacheControlOf(buffer.Layout())) {}

    SurfaceStateDescriptor Describe(const BufferCopySegment& segment, u32 shift = 0) const {
        return DescribeRows(address + segment.offset + shift, RawFormat::OfSize(segment.elementSize),
                            segment.width, segment.rows, segment.width * segment.elementSize, cacheControl);
    }

    u64 address;
    u32 cacheControl;
};

CopySetup SetupOf(const BufferCopyParams& copy, u32 kernel) {
    return {kernel, static_cast<u32>(std::min<u64>(copy.destination.Layout().width, ~0u)), 1};
}

// Copies wide elements to the whole cache lines of the destination, and single bytes before and after them.
// The source's surface begins at an aligned address, and the kernel is told how many bytes before that
// address the copy begins.
void DrawShiftedSegments(const BufferCopyParams& copy, KernelDispatchPackage& package) {
    constexpr u32 CacheLine = 64;
    const Side to(copy.destination, copy.destinationOffset), from(copy.source, copy.sourceOffset);
    const auto draw = [&](const BufferCopySegment& segment) {
        const auto pad = static_cast<u32>(-(from.address + segment.offset) % segment.elementSize);
        DrawCopyPiece(package, to.Describe(segment), from.Describe(segment, pad), segment.Whole(),
                      KernelRectangle::Attribute{pad, pad, pad, pad});
    };
    if (copy.size < 2 * CacheLine) return draw({0, static_cast<u32>(copy.size), 1, 1});

    const auto head = static_cast<u32>(-to.address % CacheLine);
    const auto tail = static_cast<u32>((to.address + copy.size) % CacheLine);
    if (head != 0) draw({0, head, 1, 1});
    if (tail != 0) draw({copy.size - tail, tail, 1, 1});
    ForEachSegment(head, (copy.size - head - tail) / WideElement, WideElement, draw);
}

}  // namespace

[[gnu::flatten]] void BuildCopyKernelArgsFlag0Mode6(const BufferCopyParams& copy,
                                                    KernelDispatchPackage& package) {
    const Side to(copy.destination, copy.destinationOffset), from(copy.source, copy.sourceOffset);
    const bool isWide = (to.address | from.address | copy.size) % WideElement == 0;
    BeginCopy(package, SetupOf(copy, BuiltinKernel::Copy));
    ForEachSegment(0, isWide ? copy.size / WideElement : copy.size, isWide ? WideElement : 1,
                   [&](const BufferCopySegment& segment) {
                       DrawCopyPiece(package, to.Describe(segment), from.Describe(segment), segment.Whole(),
                                     segment.Whole(), 0.0f);
                   });
    package.End();
}

void BuildCopyKernelArgsMode6Pair(const BufferCopyParams& copy, KernelDispatchPackage& package) {
    BeginCopy(package, SetupOf(copy, BuiltinKernel::CopyShiftedBytes));
    DrawShiftedSegments(copy, package);
    package.End();
}

void BuildCopyBufferTileKernelArgs(const BufferCopyParams& copy, KernelDispatchPackage& package) {
    BeginTileCopy(package, SetupOf(copy, BuiltinKernel::CopyShiftedBytes));
    DrawShiftedSegments(copy, package);
    package.End();
}

}  // namespace BRIVO
