#include "tests/random_transfers.h"

#include <sstream>

#include "gpu/surface_formats.h"
#include "tests/shader_copies.h"
#include "tests/target_views.h"

namespace sim {

namespace {

using BRIVO::SurfaceFormat;
using BRIVO::SurfaceFormatOf;
using ddi::AllSubresources;
using ddi::Format;
using ddi::ResourceDimension;
using ddi::ResourceFlags;
using ddi::TextureLayout;
using State = ddi::ResourceState;

constexpr u32 BufferSize = 1 << 19;

constexpr Format UintFormats[] = {Format::R8_UINT,          Format::R16_UINT,    Format::R8G8B8A8_UINT,
                                  Format::R32_UINT,         Format::R32G32_UINT, Format::R16G16B16A16_UINT,
                                  Format::R32G32B32A32_UINT};
constexpr Format OtherFormats[] = {Format::R8G8B8A8_UNORM,
                                   Format::R16G16B16A16_FLOAT,
                                   Format::R32G32B32_FLOAT,
                                   Format::BC1_UNORM,
                                   Format::BC7_UNORM,
                                   Format::YUY2,
                                   Format::NV12,
                                   Format::P010};
constexpr Format DepthFormats[] = {Format::D16_UNORM, Format::D32_FLOAT, Format::D24_UNORM_S8_UINT,
                                   Format::D32_FLOAT_S8X24_UINT};

// Whether the GPU can draw to the format as it is.
bool IsPlain(const SurfaceFormat& format) {
    return format.BlockWidth() == 1 && format.planes == 0 && format.bits != 96;
}

// Planes of video textures count as textures of their own.
Format FormatForCopies(const ModelResource& texture, const ModelSubresource& model) {
    const Format format = texture.Description().format;
    return SurfaceFormatOf(format).planes != 0 ? model.format : format;
}

// Direct3D copies texels within a family of formats, and blocks also to and from texels of the same size.
bool AreCopiesLegal(Format a, Format b) {
    const SurfaceFormat &first = SurfaceFormatOf(a), &second = SurfaceFormatOf(b);
    return first.family == second.family ||
           first.Is(SurfaceFormat::Compressed) != second.Is(SurfaceFormat::Compressed);
}

std::string Describe(const ddi::ResourceDescription& shape) {
    std::ostringstream text;
    text << "format " << static_cast<u32>(shape.format) << ", dimension " << static_cast<u32>(shape.dimension)
         << ", " << shape.width << " x " << shape.height << " x " << shape.depthOrArraySize << ", "
         << shape.mipCount << " mips, " << shape.sampleCount << " samples, layout " << shape.layout
         << ", flags " << shape.flags;
    return text.str();
}

}  // namespace

bool IsDepth(Format format) {
    return std::ranges::count(DepthFormats, format) != 0;
}

RandomTransfers::RandomTransfers(const Application& application, u32 seed, u32 pairs, bool multisamples)
    : app(application), hasMultisampling(multisamples), random(seed) {
    for (u32 i = 0; i < 2; ++i)
        buffers.emplace_back(app.device, DescribeBuffer(BufferSize, ResourceFlags::UnorderedAccess), random);
    for (u32 pair = 0; pair < pairs; ++pair) {
        const ddi::ResourceDescription shape = RandomShape();
        for (u32 i = 0; i < 2; ++i) AddTexture(InRandomLayout(shape));
    }
    using Self = RandomTransfers;
    for (const auto operation :
         {&Self::CopyBetweenBuffers, &Self::CopyWithFootprint, &Self::CopyWithFootprint,
          &Self::CopyBetweenTextures, &Self::CopyBetweenTextures, &Self::CopySomeToTwin, &Self::ClearBuffer,
          &Self::ClearTexture}) {
        operations.push_back(std::bind_front(operation, this));
    }
}

// --- Resources ---

// A video texture is often followed by one that a plane of it can be copied to.
Format RandomTransfers::RandomFormat() {
    const Format last = textures.empty() ? Format::Unknown : textures.back().Description().format;
    if (SurfaceFormatOf(last).planes != 0 && Below(2) == 0) return ViewFormatOf(last, Below(2));
    const u32 kind = Below(6);
    return kind < 3 ? OneOf(UintFormats) : kind < 5 ? OneOf(OtherFormats) : OneOf(DepthFormats);
}

ddi::ResourceDescription RandomTransfers::RandomShape() {
    const Format format = RandomFormat();
    const SurfaceFormat& row = SurfaceFormatOf(format);
    const u32 step = Below(3) == 0 ? 16 : row.BlockWidth() > 1 || row.planes != 0 ? 4 : 1;
    ddi::ResourceDescription shape =
        DescribeTexture(format, step * (1 + Below(144 / step)), step * (1 + Below(48 / step)));
    shape.depthOrArraySize = static_cast<u16>(1 + Below(3));
    if (row.planes != 0) return shape;

    const u32 form = Below(5);
    if (form == 0 && IsPlain(row) && hasMultisampling) {
        shape.sampleCount = 2u << Below(row.bits > 64 ? 3 : 4);
        shape.width = 1 + shape.width / 4;
        return shape;
    }
    if (form == 1 && !IsDepth(format) && !row.Is(SurfaceFormat::Packed)) {
        shape.dimension = ResourceDimension::Texture3D;
        shape.depthOrArraySize = static_cast<u16>(1 + Below(36));
        shape.width = base::AlignUp(shape.width / 3 + 1, step);
    } else if (form == 2 && !IsDepth(format) && row.BlockWidth() == 1) {
        shape.dimension = ResourceDimension::Texture1D;
        shape.height = 1;
    }
    shape.mipCount = static_cast<u16>(1 + Below(static_cast<u32>(std::bit_width(shape.width))));
    return shape;
}

ddi::ResourceDescription RandomTransfers::InRandomLayout(ddi::ResourceDescription shape) {
    const SurfaceFormat& row = SurfaceFormatOf(shape.format);
    std::vector<u32> layouts{TextureLayout::Unknown, TextureLayout::Unknown};
    if (shape.dimension != ResourceDimension::Texture1D && row.bits != 96) {
        if (row.planes == 0) layouts.push_back(TextureLayout::Undefined64K);
        if (!IsDepth(shape.format) && shape.sampleCount == 1)
            layouts.insert(layouts.end(),
                           {TextureLayout::Standard64K, TextureLayout::RowMajor, TextureLayout::TiledX});
    }
    shape.layout = OneOf(layouts);
    const u32 written = shape.sampleCount == 1 ? ResourceFlags::UnorderedAccess : 0;
    const u32 colorFlags[] = {0, ResourceFlags::RenderTarget, written, ResourceFlags::RenderTarget | written};
    if (IsDepth(shape.format)) {
        shape.flags |= ResourceFlags::DepthStencil;
    } else if (IsPlain(row)) {
        shape.flags |= OneOf(colorFlags);
    } else if (row.Is(SurfaceFormat::Compressed)) {
        shape.flags |= Below(2) * written;
    }
    return WithRandomAccess(shape);
}

void RandomTransfers::AddTexture(const ddi::ResourceDescription& description) {
    const SurfaceFormat& row = SurfaceFormatOf(description.format);
    std::vector<Format> castableFormats;
    if (row.Is(SurfaceFormat::Compressed) ||
        (IsPlain(row) && !IsDepth(description.format) && Below(2) == 0)) {
        for (const Format format : UintFormats) {
            const SurfaceFormat& cast = SurfaceFormatOf(format);
            if (cast.bits == row.bits && cast.family != row.family) castableFormats.push_back(format);
        }
    }
    textures.emplace_back(app.device, description, random, nullptr, std::move(castableFormats));
}

Format RandomTransfers::ChooseCast(const ModelResource& texture, Format own) {
    const std::vector<Format>& casts = texture.resource.CastableFormats();
    return casts.empty() || (own != Format::Unknown && Below(2) == 0) ? own : OneOf(casts);
}

ddi::ResourceDescription RandomTransfers::WithRandomAccess(ddi::ResourceDescription shape) {
    if (shape.sampleCount == 1 && !IsDepth(shape.format) && Below(3) == 0)
        shape.flags |= ResourceFlags::SimultaneousAccess;
    return shape;
}

ModelResource* RandomTransfers::TextureThat(const std::function<bool(ModelResource&)>& suits) {
    std::vector<ModelResource*> found;
    for (ModelResource& texture : textures) {
        if (states.IsActive(texture) && suits(texture)) found.push_back(&texture);
    }
    return found.empty() ? nullptr : OneOf(found);
}

// --- Places ---

// Sometimes the box extends past the far edges.
ddi::Box RandomTransfers::BoxIn(u32 width, u32 height, u32 depth, u32 step) {
    const u32 left = Below(width) / step * step, top = Below(height), front = Below(depth);
    return {left,
            top,
            front,
            left + base::AlignUp(1 + Below(width - left + 1), step),
            top + 1 + Below(height - top + 1),
            front + 1 + Below(depth - front + 1)};
}

std::vector<ddi::Rect> RandomTransfers::RectsAround(u32 width, u32 height) {
    const auto around = [&](u32 size) { return static_cast<i32>(Below(size + 5)) - 2; };
    std::vector<ddi::Rect> rects(Below(4));
    for (ddi::Rect& rect : rects) {
        rect = {around(width), around(height), around(width), around(height)};
        if (Below(8) == 0) continue;
        if (rect.right < rect.left) std::swap(rect.left, rect.right);
        if (rect.bottom < rect.top) std::swap(rect.top, rect.bottom);
    }
    return rects;
}

ddi::TextureTarget RandomTransfers::ViewOf(ModelResource& texture) {
    const ddi::ResourceDescription& shape = texture.Description();
    const u32 mip = Below(shape.mipCount);
    const u32 slices =
        shape.dimension == ResourceDimension::Texture3D ? texture[mip].depth : shape.depthOrArraySize;
    const u32 first = Below(slices);
    return {mip, first, 1 + Below(slices - first)};
}

void RandomTransfers::UseView(const CommandList& list, ModelResource& texture, const ddi::TextureTarget& view,
                              u32 state) {
    const bool isVolume = texture.Description().dimension == ResourceDimension::Texture3D;
    const u32 first = isVolume ? 0 : view.firstSlice, count = isVolume ? 1 : view.sliceCount;
    const u32 planes = static_cast<u32>(texture.subresources.size()) / texture.Index(0, 0, 1);
    std::vector<ResourceStates::ResourceUse> uses;
    for (u32 plane = 0; plane < planes; ++plane) {
        for (u32 slice = first; slice < first + count; ++slice)
            uses.push_back({texture, texture.Index(view.mip, slice, plane), state});
    }
    states.Use(list, uses);
}

// --- Copies ---

void RandomTransfers::CopyBetweenBuffers(const CommandList& list) {
    const u32 step = Below(2) == 0 ? 1 : 16;
    const u32 size = step * (1 + Below((Below(2) == 0 ? 300 : BufferSize / 2) / step));
    const u32 to = Below(BufferSize - size) / step * step, from = Below(BufferSize - size) / step * step;
    const u32 first = Below(2);
    states.Use(list, {{buffers[first], AllSubresources, State::CopyDestination},
                      {buffers[1 - first], AllSubresources, State::CopySource}});
    if (Below(2) == 0) return CopyBytes(list, buffers[first], to, buffers[1 - first], from, size);
    CopyRegion(list, {buffers[first], 0}, {to, 0, 0}, {buffers[1 - first], 0},
               ddi::Box{from, 0, 0, from + size, 1, 1});
}

void RandomTransfers::CopyWithFootprint(const CommandList& list) {
    ModelResource* texture = TextureThat([](ModelResource& any) { return any[0].samples == 1; });
    if (texture == nullptr) return;
    const u32 index = Below(static_cast<u32>(texture->subresources.size()));
    const ModelSubresource& model = (*texture)[index];
    const ddi::Footprint footprint = FootprintOf(model, 16 * Below(3));
    const u32 size = footprint.slicePitch * footprint.depth;
    if (size >= BufferSize) return;

    const u32 step = Below(4) == 0 ? model.elementSize : 512;
    const CopySide image{OneOf(buffers), Below(BufferSize - size) / step * step, footprint},
        own{*texture, index};
    const bool isUpload = Below(2) == 0;
    states.Use(list,
               {{image.resource, AllSubresources, isUpload ? State::CopySource : State::CopyDestination},
                {*texture, index, isUpload ? State::CopyDestination : State::CopySource}});
    const CopySide &to = isUpload ? own : image, &from = isUpload ? image : own;
    if (Below(3) == 0) {
        CopyRegion(list, to, {}, from);
    } else {
        const ddi::Box place = BoxIn(model.width, model.height, model.depth, 1);
        CopyRegion(list, to, {place.left, place.top, place.front}, from,
                   BoxIn(model.width, model.height, model.depth, 1));
    }
    if (isUpload) UseOccasionally(list, *texture);
}

void RandomTransfers::CopyBetweenTextures(const CommandList& list) {
    ModelResource& source = AnyTexture();
    const u32 from = Below(static_cast<u32>(source.subresources.size()));
    const ModelSubresource& model = source[from];
    std::vector<CopySide> targets;
    for (ModelResource& texture : textures) {
        const u32 to = Below(static_cast<u32>(texture.subresources.size()));
        const bool isOther = states.IsActive(texture) && (&texture != &source || to != from);
        if (isOther &&
            AreCopiesLegal(FormatForCopies(texture, texture[to]), FormatForCopies(source, model)) &&
            texture[to].elementSize == model.elementSize && texture[to].samples == model.samples)
            targets.push_back({texture, to});
    }
    if (targets.empty()) return;
    const CopySide& target = OneOf(targets);
    const ModelSubresource& into = target.resource[static_cast<u32>(target.offset)];
    states.Use(list, {{source, from, State::CopySource},
                      {target.resource, static_cast<u32>(target.offset), State::CopyDestination}});
    const u32 step = 1u << Below(5);
    const ddi::Box place = BoxIn(into.width, into.height, into.depth, step);
    CopyRegion(list, target, {place.left, place.top, place.front}, {source, from},
               BoxIn(model.width, model.height, model.depth, step));
}

void RandomTransfers::CopyToTwin(const CommandList& list, ModelResource& source) {
    const auto index =
        std::ranges::find(textures, source.Handle(), &ModelResource::Handle) - textures.begin();
    ModelResource& twin = textures[index ^ 1];
    if (!states.IsActive(twin)) states.Activate(list, twin);
    states.Use(list, {{source, AllSubresources, State::CopySource},
                      {twin, AllSubresources, State::CopyDestination}});
    CopyWhole(list, twin, source);
}

void RandomTransfers::CopySomeToTwin(const CommandList& list) {
    CopyToTwin(list, AnyTexture());
}

// --- Clears ---

// For a plain format whose channels have the same size.
UavClear RandomTransfers::RandomClear(Format format, u32 width, u32 height) {
    const SurfaceFormat& row = SurfaceFormatOf(format);
    const u32 channelSize = row.BytesPerElement() / row.components;
    UavClear clear{.element = std::vector<u8>(row.BytesPerElement()), .rects = RectsAround(width, height)};
    for (u32& value : clear.values) value = static_cast<u32>(random());
    for (u32 i = 0; i < row.components; ++i)
        std::memcpy(&clear.element[i * channelSize], &clear.values[i], channelSize);
    return clear;
}

void RandomTransfers::ClearBuffer(const CommandList& list) {
    const bool isRaw = Below(3) == 0;
    const Format format = isRaw ? Format::R32_UINT : OneOf(UintFormats);
    const u32 all = BufferSize / SurfaceFormatOf(format).BytesPerElement();
    const u32 first = Below(2) == 0 ? 0 : Below(all), count = 1 + Below((all - first) / 4 + 1);
    ModelResource& buffer = OneOf(buffers);
    states.UseAll(list, buffer, State::UnorderedAccess);
    ClearUav(app.device, list, buffer,
             {.format = isRaw ? Format::R32_TYPELESS : format,
              .dimension = ddi::ViewDimension::Buffer,
              .buffer = {.firstElement = first,
                         .elementCount = count,
                         .flags = isRaw ? ddi::BufferViewFlags::Raw : 0}},
             RandomClear(format, count, 1));
}

void RandomTransfers::ClearTexture(const CommandList& list) {
    ModelResource* texture = TextureThat(
        [](ModelResource& any) { return (any.Description().flags & ResourceFlags::UnorderedAccess) != 0; });
    if (texture == nullptr) return;
    const ddi::ResourceDescription& shape = texture->Description();
    const Format format =
        ChooseCast(*texture, IsPlain(SurfaceFormatOf(shape.format)) ? shape.format : Format::Unknown);
    const ddi::TextureTarget view = ViewOf(*texture);
    UseView(list, *texture, view, State::UnorderedAccess);
    ClearUav(
        app.device, list, *texture,
        {.format = format, .dimension = static_cast<ddi::ViewDimension>(shape.dimension), .texture = view},
        RandomClear(format, (*texture)[view.mip].width, (*texture)[view.mip].height));
}

// --- The sequence ---

// Sometimes the operation is recorded between the two halves of a texture's barrier to the common state.
void RandomTransfers::RecordOne(const CommandList& list) {
    if (Below(4) != 0) return OneOf(operations)(list);
    const ModelResource& texture = AnyTexture();
    const u32 subresource = Below(static_cast<u32>(texture.subresources.size()));
    states.BeginSplitBarrier(list, texture, subresource);
    OneOf(operations)(list);
    states.EndSplitBarrier(list, texture, subresource);
}

std::vector<std::string> RandomTransfers::Differences() {
    states.Decay();
    const CommandList end(app.device, app.pool);
    states.ReturnToCommonState(end);
    end.Close();
    app.Execute({&end});

    std::vector<std::string> differences;
    for (std::deque<ModelResource>* resources : {&buffers, &textures}) {
        for (ModelResource& resource : *resources) {
            if (!states.IsActive(resource)) continue;
            if (resource.sharedMemory != nullptr) resource.AcceptGaps();
            std::string difference = resource.FirstDifference();
            if (difference.empty() && !(difference = ReadBackDifference(app, resource)).empty())
                difference = "read back, " + difference;
            if (!difference.empty())
                differences.push_back(Describe(resource.Description()) + ": " + difference);
        }
    }
    return differences;
}

}  // namespace sim
