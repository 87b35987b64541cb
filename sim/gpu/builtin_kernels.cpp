#include "sim/gpu/builtin_kernels.h"

#include <algorithm>

#include "sim/gpu/application_draws.h"
#include "sim/gpu/depth_buffers.h"
#include "sim/gpu/fast_clears.h"
#include "sim/gpu/rectangle_draw.h"
#include "sim/gpu/resolve_kernels.h"

namespace sim {

namespace {

enum Kernel : u32 {
    ClearTiled = 1,
    ClearLinear = 4,
    CopyTexels = 11,
    CopyBufferBytes = 18,  // the source begins some bytes before the address in its surface state
    CopyMultisampled = 22,
    CopySamplesToBuffer = 26,  // where the samples of a texel lie side by side
    CopySamplesFromBuffer = 30,
    CopyVolume = 213,
};

using Row = PixelSurface::Row;

// A rectangle of a target, and one row of its elements.
class Piece {
  public:
    Piece(const RectangleDraw& draw, const DrawnRectangle& rectangle)
        : draw_(draw),
          sources_(draw.memory.Through(Cache::Textures)),
          targets_(draw.memory.Through(Cache::RenderTargets)),
          drawn_(rectangle),
          target_(draw.Target()),
          area_(rectangle.ClippedTo(target_)),
          size_(target_.ElementSize()),
          row_(u64{area_.right - area_.left} * size_) {}

    void Clear() { Fill(ElementFormat::Of(target_.FormatCode()).Encode(area_.first)); }

    // Copies all samples. With `readsVolume`, the third source coordinate selects the slice.
    void Copy(bool isMultisampled, bool readsVolume) {
        const PixelSurface source = Source(1, 1);
        if (source.Samples() != target_.Samples() || isMultisampled != (source.Samples() > 1))
            throw GpuFault("A copy has the wrong kernel for its samples.");
        if (const auto element = FastClearedElement(sources_, draw_.SurfaceState(1), source))
            return Fill(*element);
        ForEachRow([&](u32 y, u32 sample) {
            source.Read(
                sources_,
                {area_.SourceLeft(), area_.SourceTop() + y, readsVolume ? area_.SourceSlice() : 0, sample},
                row_);
            if (!isMultisampled) Convert();
        });
    }

    void CopyShiftedBytes() {
        const PixelSurface source = draw_.Source();
        ForEachRow([&](u32 y, u32) {
            sources_.Read(source.AddressOf(area_.left, area_.top + y) - area_.first[0], row_.data(),
                          row_.size());
        });
    }

    void GatherSamples() {
        const u32 samples = draw_.Source().Samples();
        const PixelSurface source = Source(samples, 1);
        ForEachRow([&](u32 y, u32) {
            for (u32 x = 0; x < area_.right - area_.left; ++x)
                source.Read(sources_,
                            {area_.SourceLeft() + x / samples, area_.SourceTop() + y, 0, x % samples},
                            Element(x));
        });
    }

    void SpreadSamples() {
        const PixelSurface source = Source(1, target_.Samples());
        ForEachRow([&](u32 y, u32 sample) {
            for (u32 x = 0; x < area_.right - area_.left; ++x)
                source.Read(sources_,
                            {area_.SourceLeft() + x * target_.Samples() + sample, area_.SourceTop() + y},
                            Element(x));
        });
    }

  private:
    void Fill(const ElementBytes& element) {
        for (u64 offset = 0; offset < row_.size(); offset += size_)
            std::copy_n(element.begin(), size_, &row_[offset]);
        ForEachRow([](u32, u32) {});
    }

    // Returns the source, of which `elements` elements correspond to `pixels` pixels of the target. Throws
    // GpuFault if the copy would stretch, convert, or read outside its source.
    PixelSurface Source(u32 pixels, u32 elements) const {
        const PixelSurface source = draw_.Source();
        if (source.FormatCode() != target_.FormatCode() || !std::has_single_bit(size_))
            throw GpuFault("A copy goes from the format " + Hex(source.FormatCode()) + " to " +
                           Hex(target_.FormatCode()) + ".");
        if ((drawn_.SourceRight() - drawn_.SourceLeft()) * pixels !=
                (drawn_.right - drawn_.left) * elements ||
            drawn_.SourceBottom() - drawn_.SourceTop() != drawn_.bottom - drawn_.top) {
            throw GpuFault("A copy stretches its source.");
        }
        if (drawn_.SourceRight() > source.Width() || drawn_.SourceBottom() > source.Height())
            throw GpuFault("A copy reads outside its source.");
        return source;
    }

    // Converts the row to numbers and back, like the kernel. This changes some bytes: SNORM formats have two
    // encodings of -1, for example.
    void Convert() {
        const ElementFormat& format = ElementFormat::Of(target_.FormatCode());
        if (format.IsInteger()) return;
        for (u64 offset = 0; offset < row_.size(); offset += size_) {
            ElementBytes element{};
            std::copy_n(&row_[offset], size_, element.begin());
            element = format.Encode(format.Decode(element));
            std::copy_n(element.begin(), size_, &row_[offset]);
        }
    }

    std::span<u8> Element(u32 x) { return {&row_[u64{x} * size_], size_}; }

    // Whether no memory is mapped for the row. Such parts of a reserved buffer can be gigabytes long, so they
    // are skipped.
    bool IsUnmapped(const Row& row) const {
        if (target_.Described().tiling != PixelSurface::Tiling::Linear) return false;
        const GpuMemory::Run run = targets_.Reach(target_.AddressOf(row.x, row.y, 0, row.sample));
        return run.memory == nullptr && run.size >= row_.size();
    }

    // Calls `fill(row of the rectangle, sample)` to compute each row, and writes it.
    template <class Fill>
    void ForEachRow(Fill&& fill) {
        if (row_.empty()) return;
        for (u32 sample = 0; sample < target_.Samples(); ++sample) {
            for (u32 y = area_.top; y < area_.bottom; ++y) {
                const Row row{area_.left, y, 0, sample};
                if (IsUnmapped(row)) continue;
                fill(y - area_.top, sample);
                target_.Write(targets_, row, row_);
            }
        }
    }

    const RectangleDraw& draw_;
    GpuMemory &sources_, &targets_;
    const DrawnRectangle drawn_;
    const PixelSurface target_;
    const DrawnRectangle area_;  // the part of `drawn_` inside the target
    const u32 size_;             // of an element
    std::vector<u8> row_;
};

void Run(u32 kernel, const RectangleDraw& draw, const DrawnRectangle& rectangle) {
    switch (kernel) {
        case ClearTiled:
        case ClearLinear:
            return Piece(draw, rectangle).Clear();
        case CopyTexels:
        case CopyMultisampled:
        case CopyVolume:
            return Piece(draw, rectangle).Copy(kernel == CopyMultisampled, kernel == CopyVolume);
        case CopyBufferBytes:
            return Piece(draw, rectangle).CopyShiftedBytes();
        case CopySamplesToBuffer:
            return Piece(draw, rectangle).GatherSamples();
        case CopySamplesFromBuffer:
            return Piece(draw, rectangle).SpreadSamples();
        default:
            if (IsResolveKernel(kernel)) return RunResolveKernel(kernel, draw, rectangle);
            throw GpuFault("Unknown built-in kernel " + std::to_string(kernel) + ".");
    }
}

}  // namespace

void BuiltinKernels::operator()(const Draw& draw) {
    if (!RectangleDraw::Is(draw)) {
        if (draw.inputs != nullptr) TouchMemoryOf(memory_, draw);
        return;
    }
    const RectangleDraw rectangles(memory_, draw);
    const std::optional<u32> kernel = rectangles.Kernel();
    if (!kernel) {
        if (!RunFastClearOrResolve(rectangles)) DrawIntoDepthBuffers(rectangles);
        return;
    }
    PrepareTarget(memory_.Through(Cache::RenderTargets), rectangles.SurfaceState(0), rectangles.Rectangles());
    for (const DrawnRectangle& rectangle : rectangles.Rectangles()) Run(*kernel, rectangles, rectangle);
}

}  // namespace sim
