#include "blt/templates.h"

#include <algorithm>

#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

// Concatenates commands, and arrays of them, into one array of dwords.
template <class... Commands>
constexpr auto Join(const Commands&... commands) {
    std::array<u32, (sizeof(Commands) + ...) / sizeof(u32)> run{};
    auto next = run.begin();
    ((next = std::ranges::copy(std::bit_cast<std::array<u32, sizeof commands / sizeof(u32)>>(commands), next)
                 .out),
     ...);
    return run;
}

// The command with zeros after its header.
template <class Cmd>
constexpr Cmd Zeroed() {
    Cmd command;
    std::fill(command.dwords.begin() + 1, command.dwords.end(), 0);
    return command;
}

// The record with another value in one field. A field without a name is {dword, first bit, width}.
template <class Record>
constexpr Record With(Record record, typename Record::Field field, u32 value) {
    record.Set(field, value);
    return record;
}

constexpr CmdConstants NoConstants(Stage stage) {
    return {CmdConstants::Header(stage)};
}

constexpr u32 CopyMarker = 0x00412345;  // a command without effect, to be found in traces of the GPU
constexpr CmdVertexFetchStatistics StatisticsOff{CmdVertexFetchStatistics::Off};

// --- Vertices: the header of a vertex, its position twice, and as a fourth element what the kernel reads ---

constexpr VertexElement ElementOf(u32 store, u32 offset = 0) {
    VertexElement element;
    element.Put(VertexElement::Offset, offset);
    for (const auto component : VertexElement::Components) element.Set(component, store);
    return element;
}
constexpr VertexElement HeaderElement = ElementOf(VertexElement::Store::Zero),
                        PositionElement = ElementOf(VertexElement::Store::Source),
                        AttributeElement = ElementOf(VertexElement::Store::Source, 4 * sizeof(f32));

constexpr auto PerVertex(u32 element) {
    return With(CmdVertexFetchInstancing(), CmdVertexFetchInstancing::Element, element);
}

constexpr auto ThreeElements = Join(CmdVertexElements::Header(3), HeaderElement, PositionElement,
                                    PositionElement, PerVertex(0), PerVertex(1), PerVertex(2));
constexpr auto FourElements =
    Join(CmdVertexElements::Header(4), HeaderElement, PositionElement, PositionElement, AttributeElement,
         PerVertex(0), PerVertex(1), PerVertex(2), PerVertex(3));

// clang-format off
constexpr auto NoGeometryStages = Join(
    With(CmdVertexShader(), {8, 21, 1}, 1), NoConstants(Stage::Vertex),
    CmdVertexFetchSystemValues(), CmdVertexFetchPacking(),
    Zeroed<CmdHullShader>(), NoConstants(Stage::Hull),
    CmdTessellator(),
    Zeroed<CmdDomainShader>(), NoConstants(Stage::Domain),
    With(CmdGeometryShader(), {7, 10, 1}, 0), NoConstants(Stage::Geometry),
    With(CmdStreamOut(), CmdStreamOut::CountsPrimitives, false));
// clang-format on

constexpr auto NoDepthBuffers = Join(CmdDepthBuffer::Null(), CmdStencilBuffer(), CmdHierDepthBuffer());

// --- Rasterizer ---

constexpr auto NoBlending = With(CmdPixelBlend(), CmdPixelBlend::WritesTarget, true);
constexpr auto Clip = With(With(CmdClip(), CmdClip::LastViewport, 15), {2, 9, 1}, 1);

constexpr CmdAttributeSwizzle AttributesInOrder = [] {
    CmdAttributeSwizzle swizzle;
    for (u32 i = 0; i < swizzle.Sources.size(); ++i) swizzle.Put(swizzle.Sources[i], i);
    return swizzle;
}();

constexpr auto Rasterizer(u32 flatAttributes) {
    CmdRaster raster;
    raster.Put(CmdRaster::FollowsDirect3D, true);
    CmdAttributeSetup attributes;
    attributes.Put(CmdAttributeSetup::Attributes, 2);
    attributes.Put(CmdAttributeSetup::FlatAttributes, flatAttributes);
    return Join(CmdDepthStencil(), With(CmdSampleMask(), CmdSampleMask::Mask, ~0u), NoBlending, raster, Clip,
                CmdTriangleSetup(), attributes, AttributesInOrder);
}

// Clears pass a constant value to their kernel; copies and resolves pass the place in the source.
constexpr auto FlatRasterizer = Rasterizer(0b11);
constexpr auto ShaderWithAttributes = With(With(CmdPixelShaderExtra(), CmdPixelShaderExtra::IsOn, true),
                                           CmdPixelShaderExtra::ReadsAttributes, true);
constexpr auto FlatPixels = Join(PixelWindowTemplate, ShaderWithAttributes, NoConstants(Stage::Pixel));
constexpr auto InterpolatedPixels =
    Join(Rasterizer(0), With(PixelWindowTemplate, {1, 11, 1}, 1), With(ShaderWithAttributes, {1, 6, 1}, 1),
         FourElements, NoConstants(Stage::Pixel));

// --- The families ---

using Shader = PixelShaderTemplate;

constexpr auto Copy =
    Join(CopyMarker, StatisticsOff, NoGeometryStages, CmdStencilBuffer(), InterpolatedPixels);
constexpr auto Resolve = Join(CopyMarker, StatisticsOff, NoGeometryStages, InterpolatedPixels);
constexpr auto CopyTiles = Join(StatisticsOff, NoGeometryStages, NoDepthBuffers, InterpolatedPixels);
constexpr auto ClearUav = Join(StatisticsOff, FourElements, NoGeometryStages, FlatRasterizer, FlatPixels);
constexpr auto ResolveAux = Join(StatisticsOff, ThreeElements, NoGeometryStages, FlatRasterizer, FlatPixels);
constexpr auto ClearRt =
    Join(StatisticsOff, FourElements, NoGeometryStages, NoDepthBuffers, FlatRasterizer, FlatPixels);
constexpr auto FastClear =
    Join(StatisticsOff, ThreeElements, NoGeometryStages, NoDepthBuffers, FlatRasterizer,
         Shader::Of(Shader::SingleFlow, Shader::FastClear | Shader::Runs16Wide, 2), FlatPixels);
constexpr auto ClearDepth = Join(StatisticsOff, ThreeElements, NoGeometryStages, CmdRaster(), Clip,
                                 CmdTriangleSetup(), With(CmdAttributeSetup(), {1, 0, 32}, 0), NoBlending,
                                 PixelWindowTemplate, Shader::Of(0, Shader::Runs16Wide),
                                 CmdPixelShaderExtra(), NoConstants(Stage::Pixel), RectangleTopology);

using Flush = CmdPipeFlush;

static_assert(sizeof Copy == 720 && sizeof Resolve == 700 && sizeof CopyTiles == 768 &&
              sizeof FastClear == 796);
static_assert(sizeof(Flush) + sizeof ClearUav == 720 && sizeof(Flush) + sizeof ResolveAux == 700 &&
              sizeof(Flush) + sizeof ClearRt == 792 && sizeof(Flush) + sizeof ClearDepth == 688);

constexpr BlendStateBlock WritesAllChannels = [] {
    using Target = TargetBlend;
    BlendStateBlock blend{};
    for (Target& target : blend.targets) {
        for (const auto factor :
             {Target::Source, Target::Destination, Target::SourceAlpha, Target::DestinationAlpha})
            target.Put(factor, Target::Factor::One);
        target.Put(Target::ClampsBefore, true);
        target.Put(Target::ClampsAfter, true);
        target.Put(Target::ClampRange, Target::RangeOfFormat);
    }
    return blend;
}();

}  // namespace

constinit const PipelineTemplate BltPipelineStateTemplate{0, false, Copy};
constinit const PipelineTemplate CopyTilesPipelineStateTemplate{0, false, CopyTiles};
constinit const PipelineTemplate ClearUavPipelineStateTemplate{TargetFlush, true, ClearUav};
constinit const PipelineTemplate ClearRtPipelineStateTemplate{TargetFlush, false, ClearRt};
constinit const PipelineTemplate FastClearPipelineStateTemplate{0, false, FastClear};
constinit const PipelineTemplate ClearDsPipelineStateTemplate{DepthFlush, true, ClearDepth};
constinit const PipelineTemplate ResolvePipelineStateTemplate{0, false, Resolve};
constinit const PipelineTemplate AuxResolvePipelineStateTemplate{TargetFlush, true, ResolveAux};

constinit const BuiltInDynamicState BltDynamicStateTemplate{
    .blend = WritesAllChannels,
    .scissor = {0, 0, CmdDrawingRectangle::LastPixel, CmdDrawingRectangle::LastPixel}};

}  // namespace BRIVO
