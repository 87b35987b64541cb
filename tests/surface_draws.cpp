#include "tests/surface_draws.h"

#include <map>
#include <memory>

#include "ddi/draws.h"
#include "gpu/surface_formats.h"
#include "sim/graphics_pipeline.h"
#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/shader_copies.h"
#include "tests/target_views.h"

namespace sim {

namespace {

using ddi::Format;
using ddi::ResourceFlags;
using ddi::RootParameter;
using State = ddi::ResourceState;

constexpr ddi::DescriptorRange OneTexture{.type = ddi::DescriptorRangeType::ShaderResources, .count = 1};
enum Parameter : u32 { Constants, Texture };
constexpr RootParameter Parameters[] = {{.type = RootParameter::ConstantBufferView, .use = {0, 0, 0}},
                                        {.type = RootParameter::DescriptorTable, .table = {1, &OneTexture}}};
constexpr u32 OffsetOfTexture = 8;  // in the root arguments

constexpr u32 ConstantRegisters = 4;
constexpr u32 BufferBytes = 4096, Alignment = 32;  // of the part of a buffer that a draw reads
constexpr u32 VertexBytes = 16;                    // of a vertex that is streamed out

// What the pipeline state depends on.
struct DrawKind {
    Format target, depth;
    u32 samples;
    bool readsTexture, writesDepth, streamsOut;
    auto operator<=>(const DrawKind&) const = default;
};

struct BufferUse {
    ModelResource& buffer;
    u32 offset;
    u32 state;
};

class SurfaceDraws {
  public:
    explicit SurfaceDraws(RandomTransfers& transfers) : transfers_(transfers) {}

    void Use(const CommandList& list, ModelResource& texture) {
        const u32 flags = texture.Description().flags;
        const bool isDepth = (flags & ResourceFlags::DepthStencil) != 0;
        const u32 way = transfers_.Below(3);
        if (way == 0 && isDepth) return TestAndRead(list, texture);
        if (way == 1 && (isDepth || (flags & ResourceFlags::RenderTarget) != 0)) return Write(list, texture);
        Read(list, texture);
    }
    void UseAny(const CommandList& list) { Use(list, transfers_.AnyTexture()); }
    void WriteAny(const CommandList& list) {
        ModelResource* texture = transfers_.TextureThat([](ModelResource& any) {
            return (any.Description().flags & (ResourceFlags::RenderTarget | ResourceFlags::DepthStencil)) !=
                   0;
        });
        if (texture == nullptr) return;
        Write(list, *texture);
        transfers_.UseOccasionally(list, *texture);
    }
    void UseBuffer(const CommandList& list);

  private:
    static constexpr u32 ViewCount = 1024;  // more than lists in flight need

    // Makes a view of the subresource. Returns false if there can be none: the texture must have two
    // dimensions and must not be block-compressed.
    bool SetView(const ModelResource& texture, u32 subresource);
    void Read(const CommandList& list, ModelResource& texture);
    void TestAndRead(const CommandList& list, ModelResource& texture);
    void Write(const CommandList& list, ModelResource& texture);
    void Bind(const CommandList& list, const BufferUse& use);
    void Read(const CommandList& list, const BufferUse& use);
    void WriteImmediately(const CommandList& list, const BufferUse& use);
    void StreamOut(const CommandList& list, const BufferUse& use);
    void Bind(const CommandList& list, const DrawKind& kind);
    void Draw(const CommandList& list, bool isIndexed = false);
    const GraphicsPipeline& PipelineFor(const DrawKind& kind);

    RandomTransfers& transfers_;
    const Device& device_ = transfers_.app.device;
    const RootSignature signature_{device_, {std::size(Parameters), Parameters}};
    const ViewHeap views_{device_, ViewCount};
    u32 view_ = 0;  // the last one that was made
    std::map<DrawKind, GraphicsPipeline> pipelines_;
};

const GraphicsPipeline& SurfaceDraws::PipelineFor(const DrawKind& kind) {
    if (const auto found = pipelines_.find(kind); found != pipelines_.end()) return found->second;
    constexpr ddi::InputElement Position{.slot = 0, .format = Format::R32G32B32_FLOAT};
    GraphicsDescription description{
        .vertex = {{.name = 1, .inputs = 1, .buffer2 = {0, 0, ConstantRegisters}}},
        .pixel = {{.name = 2, .textureTable = kind.readsTexture ? OffsetOfTexture : 0}},
        .elements = {{Position}},
        .targets = {},
        .depthStencilFormat = kind.depth,
        .samples = {kind.samples, 0}};
    if (kind.target != Format::Unknown) description.targets = {kind.target};
    description.depthStencil->depthWriteMask = kind.writesDepth;
    description.depthStencil->stencilEnable = true;  // has no effect without a stencil buffer
    if (kind.writesDepth) description.depthStencil->front.passOperation = ddi::StencilOperation::Replace;
    if (kind.streamsOut) description.streamOutput = {{{0, 0, 0, 0xF}}, {VertexBytes}};
    return pipelines_.try_emplace(kind, device_, signature_, description).first->second;
}

void SurfaceDraws::Bind(const CommandList& list, const DrawKind& kind) {
    constexpr ddi::Viewport Whole{0, 0, 64, 64, 0, 1};
    constexpr ddi::Rect Scissor{0, 0, 64, 64};
    views_.Bind(list);
    list.Call(slot::SetGraphicsRootSignature, signature_.Handle());
    list.Call(slot::SetPipelineState, PipelineFor(kind).Handle());
    list.Call(slot::SetGraphicsRootConstantBufferView, Constants, transfers_.app.buffer.Address());
    list.Call(slot::SetGraphicsRootDescriptorTable, Texture, views_.GpuHandle(view_));
    list.Call(slot::OmSetRenderTargets, 0, nullptr, false, nullptr);
    list.Call(slot::RsSetViewports, 1, &Whole);
    list.Call(slot::RsSetScissorRects, 1, &Scissor);
    list.Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
    list.Call(slot::IaSetVertexBuffers, 0, 1, nullptr);
    list.Call(slot::IaSetIndexBuffer, nullptr);
}

void SurfaceDraws::Draw(const CommandList& list, bool isIndexed) {
    isIndexed ? list.Call(slot::DrawIndexedInstanced, 3, 1, 0, 0, 0)
              : list.Call(slot::DrawInstanced, 3, 1, 0, 0);
    ++transfers_.triangleCount;
}

// --- Textures ---

bool SurfaceDraws::SetView(const ModelResource& texture, u32 subresource) {
    const ddi::ResourceDescription& shape = texture.Description();
    const u32 slice = subresource / shape.mipCount, plane = slice / shape.depthOrArraySize;
    const Format format = ViewFormatOf(shape.format, plane);
    if (shape.dimension != ddi::ResourceDimension::Texture2D || format == Format::Unknown) return false;
    view_ = (view_ + 1) % ViewCount;
    views_.SetTextureToRead(view_, texture.resource, format,
                            {subresource % shape.mipCount, slice % shape.depthOrArraySize, 1, plane});
    return true;
}

void SurfaceDraws::Read(const CommandList& list, ModelResource& texture) {
    const u32 subresource = transfers_.Below(static_cast<u32>(texture.subresources.size()));
    if (!SetView(texture, subresource)) return;
    transfers_.states.Use(list, texture, subresource, State::PixelShaderResource);
    Bind(list, {.samples = 1, .readsTexture = true});
    Draw(list);
}

// Uses a texture as depth buffer and in the pixel shader at once, so the draw must not write it.
void SurfaceDraws::TestAndRead(const CommandList& list, ModelResource& texture) {
    using View = ddi::DepthStencilViewDescription;
    const ddi::ResourceDescription& shape = texture.Description();
    const u32 mip = transfers_.Below(shape.mipCount), slice = transfers_.Below(shape.depthOrArraySize);
    SetView(texture, texture.Index(mip, slice));
    transfers_.UseView(list, texture, {mip, slice, 1}, State::DepthRead | State::PixelShaderResource);
    Bind(list, {.depth = shape.format, .samples = shape.sampleCount, .readsTexture = true});
    BindDepth(device_, list, {texture.resource, mip, slice, 1}, View::ReadOnlyDepth | View::ReadOnlyStencil);
    Draw(list);
}

void SurfaceDraws::Write(const CommandList& list, ModelResource& texture) {
    const ddi::ResourceDescription& shape = texture.Description();
    const ddi::TextureTarget view = transfers_.ViewOf(texture);
    const TargetView target{texture.resource, view.mip, view.firstSlice, view.sliceCount};
    const bool isDepth = (shape.flags & ResourceFlags::DepthStencil) != 0;
    transfers_.UseView(list, texture, view, isDepth ? State::DepthWrite : State::RenderTarget);
    Bind(list, {.target = isDepth ? Format::Unknown : shape.format,
                .depth = isDepth ? shape.format : Format::Unknown,
                .samples = shape.sampleCount,
                .writesDepth = isDepth});
    isDepth ? BindDepth(device_, list, target) : BindTarget(device_, list, target);
    Draw(list);
}

// --- Buffers ---

void SurfaceDraws::Bind(const CommandList& list, const BufferUse& use) {
    const u64 address = use.buffer.resource.GpuAddress() + use.offset;
    const bool isView = use.state == State::PixelShaderResource;
    if (isView) {
        view_ = (view_ + 1) % ViewCount;
        views_.SetBufferToRead(view_, use.buffer.resource, {use.offset / 4, BufferBytes / 4});
    }
    Bind(list, {.samples = 1, .readsTexture = isView});
    const ddi::VertexBufferView vertices{address, BufferBytes, BufferBytes / 4};
    const ddi::IndexBufferView indices{address, BufferBytes, Format::R16_UINT};
    if (use.state == State::IndexBuffer) list.Call(slot::IaSetIndexBuffer, &indices);
    if (use.state != State::VertexAndConstantBuffer) return;
    list.Call(slot::IaSetVertexBuffers, 0, 1, &vertices);
    list.Call(slot::SetGraphicsRootConstantBufferView, Constants, address);
}

// Draws with the buffer that is bound, or lets the command streamer read it as a predicate.
void SurfaceDraws::Read(const CommandList& list, const BufferUse& use) {
    constexpr auto Operation = ddi::PredicationOperation::EqualZero;
    transfers_.states.UseAll(list, use.buffer, use.state);
    if (use.state != State::IndirectArgument) return Draw(list, use.state == State::IndexBuffer);
    list.Call(slot::SetPredication, use.buffer.Handle(), use.offset, Operation);
    list.Call(slot::SetPredication, nullptr, 0, Operation);
}

void SurfaceDraws::WriteImmediately(const CommandList& list, const BufferUse& use) {
    const auto value = static_cast<u32>(transfers_.random());
    transfers_.states.UseAll(list, use.buffer, State::CopyDestination);
    list.WriteImmediate(use.buffer.resource.GpuAddress() + use.offset, value);
    base::Store<u32>(use.buffer[0].At(use.offset), 0, value);
}

void SurfaceDraws::StreamOut(const CommandList& list, const BufferUse& use) {
    const ddi::StreamOutputBufferView output{use.buffer.resource.GpuAddress() + use.offset, BufferBytes,
                                             transfers_.app.buffer.Address()};
    transfers_.states.UseAll(list, use.buffer, State::StreamOut);
    Bind(list, {.samples = 1, .streamsOut = true});
    list.Call(slot::SoSetTargets, 0, 1, &output);
    Draw(list);
    list.Call(slot::SoSetTargets, 0, 1, nullptr);
}

// Sometimes the buffer is written between two reads of the same bytes.
void SurfaceDraws::UseBuffer(const CommandList& list) {
    constexpr u32 States[] = {State::VertexAndConstantBuffer, State::IndexBuffer, State::PixelShaderResource,
                              State::IndirectArgument};
    ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const BufferUse use{buffer, Alignment * transfers_.Below((buffer[0].width - BufferBytes) / Alignment),
                        transfers_.OneOf(States)};
    Bind(list, use);
    Read(list, use);
    const u32 way = transfers_.Below(3);
    if (way == 0) return;
    if (way == 1) {
        WriteImmediately(list, use);
    } else {
        StreamOut(list, use);
        Bind(list, use);
    }
    Read(list, use);
}

}  // namespace

void AddSurfaceDraws(RandomTransfers& transfers) {
    const auto draws = std::make_shared<SurfaceDraws>(transfers);
    transfers.nextUses.insert(transfers.nextUses.end(), 3, std::bind_front(&SurfaceDraws::Use, draws));
    transfers.operations.push_back(std::bind_front(&SurfaceDraws::UseAny, draws));
    transfers.operations.push_back(std::bind_front(&SurfaceDraws::UseBuffer, draws));
    transfers.operations.insert(transfers.operations.end(), 2,
                                std::bind_front(&SurfaceDraws::WriteAny, draws));
}

}  // namespace sim
