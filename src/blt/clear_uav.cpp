#include "blt/clear_uav.h"

#include "blt/clear_layout.h"
#include "blt/clear_value.h"
#include "blt/dispatch_package.h"
#include "blt/layout_surface.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;
using Values = KernelRectangle::Attribute;
// Converts the clear values to those of a texel that covers several elements of the view.
using PackLanes = void (*)(const ClearLanes&, Values&);

// Writes the pipeline state only before the first draw, so that a clear of an empty area writes no commands.
class UavClear {
  public:
    UavClear(const ClearUavKernelParams& clear, PackLanes pack, KernelDispatchPackage& package)
        : clear_(clear), pack_(pack), package_(package), surface_(clear.view), values_(clear.values) {}

    void Build() {
        if (surface_.Get(State::Type) == State::SurfaceType::Buffer) {
            ClearBuffer();
        } else if (!surface_.IsNull()) {
            ClearTexture();
        }
        if (hasBegun_) package_.End();
    }

  private:
    bool IsWhole(u32 width, u32 height) const {
        return clear_.rects.empty() ||
               (clear_.rects.size() == 1 && Covers(clear_.rects.front(), width, height));
    }

    void ClearTexture() {
        const u32 mip = surface_.Get(State::FirstMip);
        const u32 width = std::max((surface_.Get(State::Width) + 1) >> mip, 1u);
        const u32 height = std::max((surface_.Get(State::Height) + 1) >> mip, 1u);
        surface_.Set(State::FirstMip, 0);
        surface_.Set(State::TargetMip, mip);
        if (IsWhole(width, height)) return ClearSlices({0, 0, width, height});
        for (const ddi::Rect& rect : clear_.rects) ClearSlices(Clip(rect, width, height));
    }

    void ClearSlices(const Area& area) {
        if (area.IsEmpty()) return;
        const u32 first = clear_.view.Get(State::FirstSlice),
                  last = first + clear_.view.Get(State::ViewExtent);
        for (u32 slice = first; slice <= last; ++slice) {
            surface_.Set(State::FirstSlice, slice);
            if (surface_.Get(State::IsArray) != 0) surface_.Set(State::Depth, last - slice);
            Draw(area);
        }
    }

    void ClearBuffer() {
        u64 elements = DecodeBufferSurfaceSize(surface_);
        if (surface_.Get(State::Format) == State::BytesFormat) {
            elements /= sizeof(u32);
            if (elements == 0) return;
            Retype(RawFormat::Bits32, sizeof(u32));
            EncodeBufferSurfaceSize(surface_, elements);
            values_.fill(values_.front());
        }
        const auto width = static_cast<u32>(std::min<u64>(elements, ~0u));
        if (IsWhole(width, 1)) return ClearWholeBuffer();
        for (const ddi::Rect& rect : clear_.rects) {
            const Area area = Clip(rect, width, 1);
            if (!area.IsEmpty()) ClearElements(area.left, area.right);
        }
    }

    void ClearWholeBuffer() {
        constexpr u32 Linear = 0, TiledY = 3;
        const ClearSurfaceLayout layout = ComputeClearSurfaceLayout(surface_);
        Retype(layout.laneFormat, layout.texelPitch);
        if (layout.lanesPerTexel > 1)
            pack_({.viewFormat = clear_.view.Get(State::Format),
                   .laneFormat = layout.laneFormat,
                   .packMode = 1},
                  values_);
        if (layout.pieceCount == 0) return ClearElements(0, layout.texelCount);

        u64 address = clear_.view.Get(State::Address);
        surface_.Set(State::Type, State::SurfaceType::Texture2D);
        surface_.Set(State::Depth, 0);
        for (const auto& [width, height, isTiled] : std::span(layout.pieces).first(layout.pieceCount)) {
            surface_.Set(State::TileMode, isTiled ? TiledY : Linear);
            surface_.Set(State::Width, width - 1);
            surface_.Set(State::Height, height - 1);
            surface_.Set(State::Pitch, width * layout.texelPitch - 1);
            surface_.Set(State::Address, address);
            Draw({0, 0, width, height});
            address += u64{width} * height * layout.texelPitch;
        }
    }

    // A rectangle can reach only `LargestTarget` elements into a buffer, so each piece gets a surface of its
    // own, which begins where the piece does.
    void ClearElements(u64 begin, u64 end) {
        const u32 size = surface_.Get(State::Pitch) + 1;
        for (u64 first = begin; first < end; first += LargestTarget) {
            const auto count = static_cast<u32>(std::min<u64>(end - first, LargestTarget));
            surface_.Set(State::Address, clear_.view.Get(State::Address) + first * size);
            EncodeBufferSurfaceSize(surface_, count);
            Draw({0, 0, count, 1});
        }
    }

    void Retype(GpuFormat format, u32 size) {
        surface_.Set(State::Format, format);
        surface_.Set(State::Pitch, size - 1);
    }

    void Begin() {
        const State& view = clear_.view;
        const u32 kernel =
            view.Get(State::TileMode) != 0 ? BuiltinKernel::ClearTiled : BuiltinKernel::ClearLinear;
        package_.Begin(ClearUavPipelineStateTemplate, view.Get(State::Width) + 1, view.Get(State::Height) + 1,
                       1);
        package_.EmitDrawState(ClearPixelShader, kernel, view.Get(State::SampleCount));
        hasBegun_ = true;
    }

    void Draw(const Area& area) {
        constexpr u32 Marker = 1;
        if (!hasBegun_) Begin();
        const KernelDispatchPackage::Binding binding = package_.Bind(surface_);
        package_.EmitVertexFlushes(Marker);
        package_.EmitVertexBuffer(package_.AddRectangle<KernelRectangle>(area, values_));
        package_.EmitBindingTable(binding);
        package_.EmitRectangles(1);
    }

    const ClearUavKernelParams& clear_;
    const PackLanes pack_;
    KernelDispatchPackage& package_;
    State surface_;  // the one that the next draw binds
    Values values_;
    bool hasBegun_ = false;
};

}  // namespace

void BuildClearUavKernelArgs(const ClearUavKernelParams& clear, KernelDispatchPackage& package) {
    const PackLanes pack = [](const ClearLanes& lanes, Values& values) {
        WriteClearColorLanes(lanes, values, Values(values));
    };
    ClearUavKernelParams stored = clear;
    if (const auto element = PackIntegers(clear.view.Get(State::Format), clear.values)) {
        stored.values = element->dwords;
        stored.view.Set(State::Format, RawFormat::OfSize(element->size));
        stored.view.Set(State::ChannelSelects, BltSurfaceStateTemplate.Get(State::ChannelSelects));
    }
    UavClear(stored, pack, package).Build();
}

void BuildClearUavKernelArgsFloat(const ClearUavKernelParams& clear, KernelDispatchPackage& package) {
    UavClear(clear, PackClearColor, package).Build();
}

}  // namespace BRIVO
