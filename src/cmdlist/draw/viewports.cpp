#include "cmdlist/draw/viewports.h"

#include <algorithm>

#include "cmdlist/draw/render_targets.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// An array of viewports or scissor rectangles in GPU memory. It always has the largest size, as shaders can
// select any element.
template <class State>
struct Array {
    Array(CommandList& list, u32 alignment)
        : space(list.memory.dynamicState.Reserve(ddi::MaxViewports * sizeof(State), alignment)) {}

    void Put(u32 index, const State& state) const { ::new (space.cpu + index * sizeof(State)) State(state); }
    u32 Place() const { return static_cast<u32>(space.gpuAddress); }

    const CommandSpace space;
};

template <class Pointer>
void EmitPointer(CommandList& list, u32 place) {
    Pointer pointer;
    pointer.Put(Pointer::State, place);
    new (list.streams[BufferKind::Graphics]) Pointer(pointer);
}

// --- Viewports ---

ClipViewport ClipViewportOf(const ddi::Viewport& viewport) {
    constexpr f32 GuardBandEdge = 32768;  // in pixels
    const auto [left, top, width, height, nearest, farthest] = viewport;
    const bool isUpsideDown = height < 0;
    ClipViewport state{
        .scale = {width * 0.5f, height * -0.5f, farthest - nearest},
        .offset = {left + width * 0.5f, top + height * 0.5f, nearest},
        .x = {left, left + width - 1},
        .y = {isUpsideDown ? top + height : top, isUpsideDown ? top - 1 : top + height - 1},
    };
    if (width == 0 || height == 0) return state;
    const f32 reachX = (GuardBandEdge - state.offset[0]) / state.scale[0];
    const f32 reachY = (GuardBandEdge - state.offset[1]) / (isUpsideDown ? height * 0.5f : state.scale[1]);
    state.guardBandX = {-reachX, reachX};
    state.guardBandY = {reachY, -reachY};
    return state;
}

// Drops the pixels beyond the limit, without scaling the image.
void CutOff(ClipViewport::Range& pixels, u32 limit) {
    pixels.maximum = std::min(pixels.maximum, static_cast<f32>(limit) - 1);
}

void BuildViewports(const Array<ClipViewport>& states, const Viewports& given) {
    for (u32 i = 0; i < given.count; ++i) {
        ClipViewport state = ClipViewportOf(given.viewports[i]);
        if (given.clampedTo) {
            CutOff(state.x, given.clampedTo.width);
            CutOff(state.y, given.clampedTo.height);
        }
        states.Put(i, state);
    }
    for (u32 i = given.count; i < ddi::MaxViewports; ++i) states.Put(i, {});
}

// Whether the viewport reaches at least a whole pixel past the extent.
bool ReachesPast(const ddi::Viewport& viewport, Extent extent) {
    return viewport.left + viewport.width >= static_cast<f32>(extent.width + 1) ||
           viewport.top + viewport.height >= static_cast<f32>(extent.height + 1);
}

Extent LimitOfViewports(const DrawState& draws, const GraphicsPipelineState& pipeline) {
    const CmdDepthStencil& tests = pipeline.blocks.depthStencil.command;
    if (tests.Get(CmdDepthStencil::TestsDepth) != 0 || tests.Get(CmdDepthStencil::TestsStencil) == 0)
        return {};
    const CmdDepthBuffer& depth = draws.targets.depth;
    const Extent extent{depth.Get(CmdDepthBuffer::Width) + 1, depth.Get(CmdDepthBuffer::Height) + 1};
    if (extent.width < 2 || extent.height < 2) return {};
    for (const ddi::Viewport& viewport : std::span(draws.viewports.viewports, draws.viewports.count)) {
        if (ReachesPast(viewport, extent)) return extent;
    }
    return {};
}

// --- Scissors ---

ScissorRectangle ScissorRectangleOf(const ddi::Rect& rectangle) {
    constexpr i32 Last = CmdDrawingRectangle::LastPixel;
    constexpr ScissorRectangle Nothing{Last, Last, 0, 0};
    const auto [left, top, right, bottom] = rectangle;
    // A rectangle that ends at 0 is empty too, even if it begins at a negative coordinate.
    if (right <= std::max(left, 0) || bottom <= std::max(top, 0) || left > Last || top > Last) return Nothing;
    const auto pixel = [=](i32 coordinate) { return static_cast<u16>(std::clamp(coordinate, 0, Last)); };
    return {pixel(left), pixel(top), pixel(right - 1), pixel(bottom - 1)};
}

ddi::Rect ClampScissorsToRenderTarget(ddi::Rect rectangle, Extent target) {
    if (!target) return rectangle;
    rectangle.right = std::min(rectangle.right, static_cast<i32>(target.width));
    rectangle.bottom = std::min(rectangle.bottom, static_cast<i32>(target.height));
    return rectangle;
}

}  // namespace

void RsSetViewports(CommandList& list, u32 count, const ddi::Viewport* viewports) {
    if (count > ddi::MaxViewports) throw Exception(E_INVALIDARG);
    Viewports& saved = list.state.draws.viewports;
    saved.count = count;
    for (u32 i = 0; i < count; ++i)
        saved.viewports[i] = viewports != nullptr ? viewports[i] : ddi::Viewport{};
    saved.clipStates = 0;
    list.state.dirty.Set(Dirty::Viewports);
}

void RsSetScissorRects(CommandList& list, u32 count, const ddi::Rect* rectangles) {
    if (count > ddi::MaxViewports) throw Exception(E_INVALIDARG);
    Scissors& saved = list.state.draws.scissors;
    if (count != 0) std::copy_n(Require(rectangles), count, saved.rectangles);
    saved.count = count;
    list.state.dirty.Set(Dirty::Scissors);
}

void CompareViewportLimit(CommandList& list, const GraphicsPipelineState& pipeline) {
    const Extent limit = LimitOfViewports(list.state.draws, pipeline);
    Viewports& viewports = list.state.draws.viewports;
    if (std::exchange(viewports.clampedTo, limit) == limit) return;
    viewports.clipStates = 0;
    list.state.dirty.Set(Dirty::Viewports);
}

namespace {

void WriteViewports(CommandList& list, Viewports& given) {
    const Array<ClipViewport> clips(list, 64);
    BuildViewports(clips, given);
    const Array<DepthRange> ranges(list, 32);
    for (u32 i = 0; i < ddi::MaxViewports; ++i) {
        const ddi::Viewport& viewport = given.viewports[i];
        ranges.Put(i, i < given.count ? DepthRange{viewport.minDepth, viewport.maxDepth} : DepthRange{});
    }
    given.clipStates = clips.Place();
    given.depthRanges = ranges.Place();
}

}  // namespace

void EncodeViewportState(CommandList& list) {
    Viewports& viewports = list.state.draws.viewports;
    if (viewports.clipStates == 0) WriteViewports(list, viewports);
    EmitPointer<CmdClipViewportPointer>(list, viewports.clipStates);
    EmitPointer<CmdDepthRangePointer>(list, viewports.depthRanges);
}

// A pixel shader that may write through views must also run outside the target.
bool ClampsScissors(const GraphicsPipelineState& pipeline) {
    return pipeline.blocks.pixelShaderExtra.Get(CmdPixelShaderExtra::AccessesViews) == 0;
}

void EncodeScissorState(CommandList& list, const GraphicsPipelineState& pipeline) {
    const Scissors& given = list.state.draws.scissors;
    const Extent target = ClampsScissors(pipeline) ? ExtentOf(list.state.draws.targets) : Extent{};
    const Array<ScissorRectangle> states(list, 32);
    for (u32 i = 0; i < given.count; ++i)
        states.Put(i, ScissorRectangleOf(ClampScissorsToRenderTarget(given.rectangles[i], target)));
    for (u32 i = given.count; i < ddi::MaxViewports; ++i) states.Put(i, ScissorRectangleOf({}));
    EmitPointer<CmdScissorStatePointer>(list, states.Place());
}

}  // namespace BRIVO
