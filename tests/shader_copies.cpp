#include "tests/shader_copies.h"

#include <memory>

#include "gpu/surface_formats.h"
#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/model_targets.h"
#include "tokens/shader.h"

namespace sim {

namespace {

using ddi::DescriptorRangeType;
using ddi::Format;
using ddi::RootParameter;
using State = ddi::ResourceState;

// A group copies a square: each thread copies the channels of one texel to the buffer, or back.
constexpr u32 Side = 8;
constexpr u64 SquareBytes = Side * Side * sizeof(Channels);

template <class Texel, bool IsWritten>
void CopySquare() {
    using namespace tokens;
    constexpr ConstantBuffer Place{0, 3};
    constexpr RWByteAddressBuffer Buffer{0};
    NumThreads(Side, Side, 1);
    const Uint3 thread = GroupThreadId();
    const Int2 texel(thread.Xy() + Uint2(Place.Get(0), Place.Get(1)));
    const Uint offset = Place.Get(2) + (thread.Y() * Side + thread.X()) * u32{sizeof(Channels)};
    if constexpr (IsWritten) {
        RWTexture2D<Texel>(1).Store(texel, Buffer.Load<Texel>(offset));
    } else {
        Buffer.Store(offset, Texture2D<Texel>(0).Load(texel));
    }
}

constexpr ddi::DescriptorRange Textures[] = {
    {.type = DescriptorRangeType::ShaderResources, .count = 1, .firstRegister = 0},
    {.type = DescriptorRangeType::UnorderedAccess, .count = 1, .firstRegister = 1}};
enum Parameter : u32 { Constants, Texture, Buffer };
constexpr RootParameter Parameters[] = {
    {.type = RootParameter::Constants, .use = {0, 0, 3}},
    {.type = RootParameter::DescriptorTable, .table = {std::size(Textures), Textures}},
    {.type = RootParameter::UnorderedAccessView, .use = {0, 0, 0}}};

}  // namespace

Format ViewFormatOf(Format format, u32 plane) {
    struct Planes {
        Format format, views[2];
    };
    constexpr Planes Others[] = {
        {Format::D16_UNORM, {Format::R16_UNORM}},
        {Format::D32_FLOAT, {Format::R32_FLOAT}},
        {Format::D24_UNORM_S8_UINT, {Format::R24_UNORM_X8_TYPELESS, Format::X24_TYPELESS_G8_UINT}},
        {Format::D32_FLOAT_S8X24_UINT, {Format::R32_FLOAT_X8X24_TYPELESS, Format::X32_TYPELESS_G8X24_UINT}},
        {Format::YUY2, {Format::R8G8B8A8_UNORM}},
        {Format::NV12, {Format::R8_UNORM, Format::R8G8_UNORM}},
        {Format::P010, {Format::R16_UNORM, Format::R16G16_UNORM}},
        {Format::BC1_UNORM, {Format::Unknown}},
        {Format::BC7_UNORM, {Format::Unknown}},
    };
    const auto found = std::ranges::find(Others, format, &Planes::format);
    return found != std::end(Others) ? found->views[plane] : format;
}

namespace {

struct Square {
    u32 left, top;
    const ElementFormat& elements;
    bool isStencil, isWritten;
};

class ShaderCopies {
  public:
    explicit ShaderCopies(RandomTransfers& transfers) : transfers_(transfers) {}

    void Read(const CommandList& list, ModelResource& texture) { Copy(list, texture, false); }
    void Write(const CommandList& list, ModelResource& texture) {
        if (IsWritable(texture)) Copy(list, texture, true);
    }
    void ReadAny(const CommandList& list) { Read(list, transfers_.AnyTexture()); }
    void WriteAny(const CommandList& list) {
        ModelResource* texture = transfers_.TextureThat(IsWritable);
        if (texture == nullptr) return;
        Copy(list, *texture, true);
        transfers_.UseOccasionally(list, *texture);
    }

  private:
    static constexpr u32 ViewCount = 1024;  // more than lists in flight need

    static bool IsWritable(const ModelResource& texture) {
        return (texture.Description().flags & ddi::ResourceFlags::UnorderedAccess) != 0;
    }
    void Copy(const CommandList& list, ModelResource& texture, bool isWritten);
    void Dispatch(const CommandList& list, const Square& square, u32 view, const ModelResource& buffer,
                  u32 offset);

    RandomTransfers& transfers_;
    const Device& device_ = transfers_.app.device;
    const RootSignature signature_{device_, {std::size(Parameters), Parameters}};
    const ComputePipeline pipelines_[4] = {
        {device_, signature_, tokens::CodeOf<CopySquare<tokens::Float4, false>>()},
        {device_, signature_, tokens::CodeOf<CopySquare<tokens::Uint4, false>>()},
        {device_, signature_, tokens::CodeOf<CopySquare<tokens::Float4, true>>()},
        {device_, signature_, tokens::CodeOf<CopySquare<tokens::Uint4, true>>()}};
    const ViewHeap views_{device_, ViewCount};
    u32 nextView_ = 0;
};

// A shader reads the stencil in the green channel.
Channels ChannelsOf(const ElementFormat& format, const u8* element, bool isStencil) {
    Channels channels = format.Decode(base::LoadFirst<ElementBytes>(element, format.Size()));
    if (isStencil) std::swap(channels[0], channels[1]);
    return channels;
}

// Past the edge a read gives 0, and a write is dropped.
void CopyInModel(ModelSubresource& texels, const Square& square, u8* buffer) {
    for (u32 i = 0; i < Side * Side; ++i, buffer += sizeof(Channels)) {
        const u32 x = square.left + i % Side, y = square.top + i / Side;
        u8* const element = x < texels.width && y < texels.height ? texels.At(x, y) : nullptr;
        if (!square.isWritten) {
            const Channels read =
                element != nullptr ? ChannelsOf(square.elements, element, square.isStencil) : Channels{};
            base::Store<Channels>(buffer, 0, read);
        } else if (element != nullptr) {
            const ElementBytes bytes = square.elements.Encode(base::Load<Channels>(buffer));
            std::copy_n(bytes.begin(), square.elements.Size(), element);
        }
    }
}

void ShaderCopies::Copy(const CommandList& list, ModelResource& texture, bool isWritten) {
    const ddi::ResourceDescription& shape = texture.Description();
    if (shape.dimension != ddi::ResourceDimension::Texture2D || shape.sampleCount > 1) return;
    // Prefers the first subresource, which is fast-cleared more often.
    const u32 index =
        transfers_.Below(2) == 0 ? 0 : transfers_.Below(static_cast<u32>(texture.subresources.size()));
    const u32 slice = index / shape.mipCount;
    const ddi::TextureTarget part{index % shape.mipCount, slice % shape.depthOrArraySize, 1,
                                  slice / shape.depthOrArraySize};
    const Format format = transfers_.ChooseCast(texture, ViewFormatOf(shape.format, part.plane));
    // In packed formats, a mip of odd width has one more pair of texels than its view shows.
    const bool hasHiddenPair =
        part.mip != 0 && BRIVO::SurfaceFormatOf(shape.format).Is(BRIVO::SurfaceFormat::Packed);
    if (format == Format::Unknown || hasHiddenPair) return;

    ModelSubresource& texels = texture[index];
    ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const auto squareIn = [&](u32 size) { return transfers_.Below((size + Side - 1) / Side) * Side; };
    const Square square{.left = squareIn(texels.width),
                        .top = squareIn(texels.height),
                        .elements = ElementsOf(format),
                        .isStencil = part.plane != 0 && IsDepth(shape.format),
                        .isWritten = isWritten};
    const u32 offset = 4 * transfers_.Below((buffer[0].width - SquareBytes) / 4);
    transfers_.states.Use(
        list, {{texture, index, isWritten ? State::UnorderedAccess : State::NonPixelShaderResource},
               {buffer, ddi::AllSubresources, State::UnorderedAccess}});
    const u32 view = nextView_++ % ViewCount;
    isWritten ? views_.SetTextureToWrite(view, texture.resource, format, part)
              : views_.SetTextureToRead(view, texture.resource, format, part);
    Dispatch(list, square, view, buffer, offset);
    CopyInModel(texels, square, buffer[0].At(offset));
}

void ShaderCopies::Dispatch(const CommandList& list, const Square& square, u32 view,
                            const ModelResource& buffer, u32 offset) {
    const u32 place[] = {square.left, square.top, offset};
    const ComputePipeline& pipeline = pipelines_[2 * square.isWritten + square.elements.IsInteger()];
    views_.Bind(list);
    list.Call(slot::SetComputeRootSignature, signature_.Handle());
    list.Call(slot::SetPipelineState, pipeline.state.Handle());
    list.Call(slot::SetComputeRoot32BitConstants, Constants, 3, place, 0);
    list.Call(slot::SetComputeRootDescriptorTable, Texture, views_.GpuHandle(view));
    list.Call(slot::SetComputeRootUnorderedAccessView, Buffer, buffer.resource.GpuAddress());
    list.Call(slot::Dispatch, 1, 1, 1);
    ++transfers_.dispatchCount;
}

}  // namespace

void AddShaderCopies(RandomTransfers& transfers) {
    const auto copies = std::make_shared<ShaderCopies>(transfers);
    transfers.nextUses.push_back(std::bind_front(&ShaderCopies::Read, copies));
    transfers.nextUses.push_back(std::bind_front(&ShaderCopies::Write, copies));
    transfers.operations.push_back(std::bind_front(&ShaderCopies::ReadAny, copies));
    transfers.operations.push_back(std::bind_front(&ShaderCopies::WriteAny, copies));
}

}  // namespace sim
