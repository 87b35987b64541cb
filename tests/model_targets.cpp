#include "tests/model_targets.h"

#include <cmath>
#include <limits>

#include "gpu/surface_formats.h"
#include "sim/slots.h"
#include "tests/shader_copies.h"
#include "tests/target_views.h"

namespace sim {

namespace {

using ddi::Format;
using ddi::ResolveMode;
using ddi::ResourceFlags;
using State = ddi::ResourceState;
using Number = ElementFormat::Number;

constexpr u32 Unorm24 = 0x0D9;

using Numbers = std::array<double, 4>;

Numbers NumbersOf(const ElementFormat& format, const u8* element) {
    ElementBytes bytes{};
    std::copy_n(element, format.Size(), bytes.begin());
    if (format.code == Unorm24) return {static_cast<double>(base::Load<u32>(&bytes) & 0xFFFFFF)};
    Numbers numbers;
    std::ranges::transform(format.Decode(bytes), numbers.begin(), [&](u32 channel) -> double {
        if (format.number == Number::Sint) return static_cast<i32>(channel);
        if (format.number == Number::Uint) return channel;
        return std::bit_cast<f32>(channel);
    });
    return numbers;
}

std::vector<u8> ElementOf(const ElementFormat& format, const Numbers& numbers) {
    Channels channels;
    std::ranges::transform(numbers, channels.begin(), [&](double number) {
        if (std::isnan(number)) number = std::numeric_limits<double>::quiet_NaN();
        return format.IsInteger() ? static_cast<u32>(std::llround(number))
                                  : std::bit_cast<u32>(static_cast<f32>(number));
    });
    const ElementBytes bytes = format.Encode(channels);
    return {bytes.begin(), bytes.begin() + format.Size()};
}

std::vector<u8> ResolvedElement(const ElementFormat& format, ResolveMode mode, ModelSubresource& source,
                                u32 x, u32 y) {
    Numbers result = NumbersOf(format, source.At(x, y));
    for (u32 sample = 1; sample < source.samples; ++sample) {
        std::ranges::transform(result, NumbersOf(format, source.At(x, y, 0, sample)), result.begin(),
                               [&](double a, double b) {
                                   return mode == ResolveMode::Minimum   ? std::fmin(a, b)
                                          : mode == ResolveMode::Maximum ? std::fmax(a, b)
                                                                         : a + b;
                               });
    }
    if (mode == ResolveMode::Average) {
        for (double& sum : result) sum /= source.samples;
    }
    return ElementOf(format.code == Unorm24 ? ElementsOf(Format::R32_UINT) : format, result);
}

void ResolveInModel(const Resolve& resolve) {
    ModelSubresource &to = resolve.destination[resolve.destinationSubresource],
                     &from = resolve.source[resolve.sourceSubresource];
    const ResolveMode mode = resolve.mode.value_or(ResolveMode::Average);
    const bool isStencil = resolve.sourceSubresource >= resolve.source.Index(0, 0, 1);
    const ElementFormat& format = ElementsOf(isStencil ? Format::R8_UINT : resolve.format);
    const bool isCopy = from.samples == 1 || mode == ResolveMode::Decompress;
    if (!isCopy && format.IsInteger() && mode == ResolveMode::Average) return;
    const ddi::Rect rect = resolve.rect.value_or(ddi::Rect{0, 0, 0x7FFF, 0x7FFF});
    const auto right = std::min<i64>(rect.right, from.width),
               bottom = std::min<i64>(rect.bottom, from.height);
    for (u32 y = rect.top, toY = resolve.y; y < bottom && toY < to.height; ++y, ++toY) {
        for (u32 x = rect.left, toX = resolve.x; x < right && toX < to.width; ++x, ++toX) {
            if (!isCopy) std::ranges::copy(ResolvedElement(format, mode, from, x, y), to.At(toX, toY));
            for (u32 sample = 0; isCopy && sample < from.samples; ++sample)
                std::copy_n(from.At(x, y, 0, sample), from.elementSize, to.At(toX, toY, 0, sample));
        }
    }
}

// --- In the random sequence ---

ModelResource* TextureWith(RandomTransfers& transfers, u32 flag) {
    return transfers.TextureThat([&](ModelResource& any) { return (any.Description().flags & flag) != 0; });
}

// Returns all of mip 0 half of the time, because fast clears of colors need that.
std::pair<ddi::TextureTarget, std::vector<ddi::Rect>> RandomPlace(RandomTransfers& transfers,
                                                                  ModelResource& texture) {
    if (transfers.Below(2) == 0) return {{0, 0, texture.Description().depthOrArraySize}, {}};
    const ddi::TextureTarget view = transfers.ViewOf(texture);
    return {view, transfers.RectsAround(texture[view.mip].width, texture[view.mip].height)};
}

void ClearOnce(RandomTransfers& transfers, const CommandList& list, ModelResource& texture) {
    const Device& device = transfers.app.device;
    const auto [view, rects] = RandomPlace(transfers, texture);
    if ((texture.Description().flags & ResourceFlags::RenderTarget) != 0) {
        const f32 most = ElementsOf(texture.Description().format).IsInteger() ? 64 : 1;
        std::array<f32, 4> color;
        for (f32& channel : color) channel = static_cast<f32>(transfers.Below(65)) * most / 64;
        transfers.UseView(list, texture, view, State::RenderTarget);
        ClearTarget(device, list, texture, view, color, rects);
    } else if ((texture.Description().flags & ResourceFlags::DepthStencil) != 0) {
        // Depth buffers without a clear value are fast-cleared only to 1.
        const f32 depth = transfers.Below(2) == 0 ? 1 : static_cast<f32>(transfers.Below(101)) / 100;
        const u32 flags = 1 + transfers.Below(3), stencil = transfers.Below(256);
        transfers.UseView(list, texture, view, State::DepthWrite);
        ClearDepth(device, list, texture, view, flags, depth, static_cast<u8>(stencil), rects);
    }
}

void RandomClears(RandomTransfers& transfers, u32 flag, const CommandList& list) {
    ModelResource* texture = TextureWith(transfers, flag);
    if (texture == nullptr) return;
    for (u32 clears = 1 + transfers.Below(3); clears != 0; --clears) ClearOnce(transfers, list, *texture);
    transfers.UseOccasionally(list, *texture);
}

// A destination with as many samples as the source gets a decompressed copy.
void RandomResolve(RandomTransfers& transfers, const CommandList& list) {
    const auto destinationOf = [&](ModelResource& source) {
        return transfers.TextureThat([&](ModelResource& any) {
            return (any[0].samples == 1 || (any[0].samples == source[0].samples && &any != &source)) &&
                   any.Description().format == source.Description().format &&
                   any.Description().dimension == ddi::ResourceDimension::Texture2D;
        });
    };
    ModelResource* source = transfers.TextureThat(
        [&](ModelResource& any) { return any[0].samples > 1 && destinationOf(any) != nullptr; });
    if (source == nullptr) return;
    ModelResource* destination = destinationOf(*source);
    const bool isDecompressed = (*destination)[0].samples > 1;
    const Format format = source->Description().format;
    const bool isStencil = BRIVO::SurfaceFormatOf(format).HasStencil() && transfers.Below(2) == 0;
    const auto oneOf = [&](ModelResource& texture) {
        return texture.Index(0, 0, isStencil) + transfers.Below(texture.Index(0, 0, 1));
    };
    Resolve resolve{*destination, oneOf(*destination), *source, oneOf(*source),
                    transfers.Below(2) == 0 ? format : ViewFormatOf(format, isStencil)};
    if (isDecompressed || transfers.Below(4) != 0) {
        const auto below = [&](u32 count) { return static_cast<i32>(transfers.Below(count)); };
        const ModelSubresource &from = (*source)[0], &to = (*destination)[resolve.destinationSubresource];
        const i32 left = below(from.width), top = below(from.height);
        resolve.mode =
            isDecompressed ? ResolveMode::Decompress : static_cast<ResolveMode>(1 + transfers.Below(3));
        resolve.rect = {left, top, left + below(from.width + 1), top + below(from.height + 1)};
        resolve.x = transfers.Below(to.width), resolve.y = transfers.Below(to.height);
    }
    if (transfers.Below(2) == 0) ClearOnce(transfers, list, *destination);
    transfers.states.Use(list, {{*source, resolve.sourceSubresource, State::ResolveSource},
                                {*destination, resolve.destinationSubresource, State::ResolveDestination}});
    ResolveSamples(list, resolve);
    transfers.UseOccasionally(list, *destination);
}

}  // namespace

const ElementFormat& ElementsOf(Format format) {
    if (format == Format::X24_TYPELESS_G8_UINT || format == Format::X32_TYPELESS_G8X24_UINT)
        format = Format::R8_UINT;
    if (BRIVO::SurfaceFormatOf(format).family == Format::R32G8X24_TYPELESS) format = Format::R32_FLOAT;
    return ElementFormat::Of(static_cast<u32>(BRIVO::GetHardwareSurfaceFormat(format)));
}

void ClearTarget(const Device& device, const CommandList& list, ModelResource& texture,
                 const ddi::TextureTarget& view, const std::array<f32, 4>& color,
                 const std::vector<ddi::Rect>& rects, Format viewFormat) {
    ClearTarget(device, list, {texture.resource, view.mip, view.firstSlice, view.sliceCount, viewFormat},
                color, rects);
    const Format format = viewFormat != Format::Unknown ? viewFormat : texture.Description().format;
    FillModel(texture, view, rects, ElementOf(ElementsOf(format), {color[0], color[1], color[2], color[3]}));
}

void ClearDepth(const Device& device, const CommandList& list, ModelResource& texture,
                const ddi::TextureTarget& view, u32 flags, f32 depth, u8 stencil,
                const std::vector<ddi::Rect>& rects) {
    const Format format = texture.Description().format;
    ClearDepth(device, list, {texture.resource, view.mip, view.firstSlice, view.sliceCount}, flags, depth,
               stencil, rects);
    if ((flags & ddi::ClearFlags::Depth) != 0)
        FillModel(texture, view, rects, ElementOf(ElementsOf(format), {depth}));
    if ((flags & ddi::ClearFlags::Stencil) != 0 && BRIVO::SurfaceFormatOf(format).HasStencil())
        FillModel(texture, {view.mip, view.firstSlice, view.sliceCount, 1}, rects, {&stencil, 1});
}

void ResolveSamples(const CommandList& list, const Resolve& resolve) {
    if (resolve.mode) {
        list.Call(slot::ResourceResolveSubresourceRegion, resolve.destination.Handle(),
                  resolve.destinationSubresource, resolve.x, resolve.y, resolve.source.Handle(),
                  resolve.sourceSubresource, resolve.rect ? &*resolve.rect : nullptr, resolve.format,
                  *resolve.mode);
    } else {
        list.Call(slot::ResourceResolveSubresource, resolve.destination.Handle(),
                  resolve.destinationSubresource, resolve.source.Handle(), resolve.sourceSubresource,
                  resolve.format);
    }
    ResolveInModel(resolve);
}

ddi::ResourceDescription RandomTarget(RandomTransfers& transfers, Format format, bool isMultisampled) {
    const u32 least = isMultisampled ? 4 : 12;  // lossless compression needs 16 x 16 texels
    const u32 width = least + transfers.Below(isMultisampled ? 12 : 32), height = least + transfers.Below(12);
    ddi::ResourceDescription shape = DescribeTexture(
        format, width, height, IsDepth(format) ? ResourceFlags::DepthStencil : ResourceFlags::RenderTarget);
    shape.depthOrArraySize = static_cast<u16>(1 + transfers.Below(2));
    shape.mipCount = static_cast<u16>(isMultisampled ? 1 : 1 + transfers.Below(3));
    shape.sampleCount = isMultisampled ? 2u << transfers.Below(4) : 1;
    if (!isMultisampled && !IsDepth(format) && transfers.Below(3) == 0)
        shape.flags |= ResourceFlags::UnorderedAccess;
    return shape;
}

void AddTargetOperations(RandomTransfers& transfers) {
    const Format format = transfers.OneOf(TargetFormats);
    for (const bool isMultisampled : {false, transfers.hasMultisampling}) {
        const ddi::ResourceDescription shape = RandomTarget(transfers, format, isMultisampled);
        for (u32 twin = 0; twin < 2; ++twin) transfers.AddTexture(transfers.WithRandomAccess(shape));
    }
    for (const u32 flag : {ResourceFlags::RenderTarget, ResourceFlags::DepthStencil})
        transfers.operations.push_back(std::bind_front(RandomClears, std::ref(transfers), flag));
    transfers.operations.insert(transfers.operations.end(), 2,
                                std::bind_front(RandomResolve, std::ref(transfers)));
}

}  // namespace sim
