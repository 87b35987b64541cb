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

struct Dword {
    std::size_t number;
    u32 value;
};

// The command with only these dwords set after its header.
template <class Cmd>
constexpr Cmd Only(std::initializer_list<Dword> dwords = {}) {
    Cmd command;
    std::fill(command.dwords.begin() + 1, command.dwords.end(), 0);
    for (const Dword& dword : dwords) command.dwords[dword.number] = dword.value;
    return command;
}

template <class Record>
constexpr Record With(Record record, Field field, u32 value) {
    record.Set(field, value);
    return record;
}

constexpr CmdStageConstants NoConstants(Stage stage) {
    return {CmdStageConstants::Header(stage)};
}

constexpr u32 CopyMarker = 0x00412345;  // a command without effect, to be found in traces of the GPU
constexpr CmdVertexFetchStatistics StatisticsOff{CmdVertexFetchStatistics::Off};

// --- Vertices: the header of a vertex, its position twice, and as a fourth element what the kernel reads ---

constexpr VertexElement ElementOf(u32 store, u32 offset = 0) {
    VertexElement element;
    element.Put(VertexElement::Offset, offset);
    for (const Field component : VertexElement::Components) element.Set(component, store);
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
    Only<CmdVertexShader>({{6, 0x00000800}, {8, 0x00210000}}), NoConstants(Stage::Vertex),
    CmdVertexFetchSystemValues(), CmdVertexFetchPacking(),
    Only<CmdHullShader>(), NoConstants(Stage::Hull),
    CmdTessellator(),
    Only<CmdDomainShader>(), NoConstants(Stage::Domain),
    Only<CmdGeometryShader>({{6, 0x00020000}, {7, 0x00000008}}), NoConstants(Stage::Geometry),
    Only<CmdStreamOut>());
// clang-format on

constexpr auto NoDepthBuffers = Join(CmdDepthBuffer::Null(), CmdStencilBuffer(), CmdHierDepthBuffer());

// --- Rasterizer ---

constexpr auto NoBlending = With(CmdPixelBlend(), CmdPixelBlend::WritesTarget, true);
constexpr auto Clip = Only<CmdClip>({{1, 0x00040000}, {2, 0x40000201}, {3, 0x0003FFEF}});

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
constexpr auto FlatPixels =
    Join(PixelWindowTemplate, Only<CmdPixelShaderExtra>({{1, 0x80000100}}), NoConstants(Stage::Pixel));
constexpr auto InterpolatedPixels =
    Join(Rasterizer(0), Only<CmdPixelWindow>({{1, 0x00000A80}}), Only<CmdPixelShaderExtra>({{1, 0x80000140}}),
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
constexpr auto ClearDepth = Join(
    StatisticsOff, ThreeElements, NoGeometryStages, CmdRaster(), Clip, CmdTriangleSetup(),
    Only<CmdAttributeSetup>({{4, 0xFFFFFFFF}, {5, 0xFFFFFFFF}}), NoBlending, PixelWindowTemplate,
    Shader::Of(0, Shader::Runs16Wide), CmdPixelShaderExtra(), NoConstants(Stage::Pixel), RectangleTopology);

using Flush = CmdPipeFlush;

static_assert(sizeof Copy == 720 && sizeof Resolve == 700 && sizeof CopyTiles == 768 &&
              sizeof FastClear == 796);
static_assert(sizeof(Flush) + sizeof ClearUav == 720 && sizeof(Flush) + sizeof ResolveAux == 700 &&
              sizeof(Flush) + sizeof ClearRt == 792 && sizeof(Flush) + sizeof ClearDepth == 688);

constexpr BlendStateBlock WritesAllChannels = [] {
    BlendStateBlock blend{};
    for (TargetBlend& target : blend.targets) target.dwords = {0x04202100, 0x0000000B};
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
