#include "tests/compute.h"

#include "sim/gpu/pixel_surface.h"
#include "sim/slots.h"

namespace sim {

namespace {

constexpr u32 ChannelsInOrder = 0x1688;

void WriteTextureView(const Device& device, const Resource& texture, ddi::Format format,
                      const ddi::TextureTarget& part, u64 handle) {
    const ddi::ShaderResourceViewDescription view{.resource = texture.Handle(),
                                                  .format = format,
                                                  .dimension = ddi::ViewDimension::Texture2D,
                                                  .componentMapping = ChannelsInOrder,
                                                  .texture2D = {.firstMip = part.mip,
                                                                .firstSlice = part.firstSlice,
                                                                .mipCount = 1,
                                                                .arraySize = part.sliceCount,
                                                                .plane = part.plane}};
    device.Call(slot::CreateShaderResourceView, &view, handle);
}

template <class View>
View DescribeBufferView(const Resource& buffer, ViewHeap::Elements elements) {
    const bool isRaw = elements.stride == 0;
    return {.resource = buffer.Handle(),
            .format = isRaw ? ddi::Format::R32_TYPELESS : ddi::Format::Unknown,
            .dimension = ddi::ViewDimension::Buffer,
            .buffer = {.firstElement = elements.first,
                       .elementCount = elements.count,
                       .stride = elements.stride,
                       .flags = isRaw ? ddi::BufferViewFlags::Raw : 0}};
}

// `visit` gets the number of a texel, its address and its size.
template <class Visit>
void ForEachTexel(const Device& device, const Resource& texture, u32 slice, Visit&& visit) {
    const ddi::ResourceDescription& description = texture.Description();
    alignas(64) std::array<u32, 16> state;
    WriteTextureView(device, texture, description.format, {.firstSlice = slice, .sliceCount = 1},
                     reinterpret_cast<u64>(state.data()));
    const PixelSurface surface(state, PixelSurface::Use::Source);
    for (u32 y = 0; y < description.height; ++y) {
        for (u32 x = 0; x < description.width; ++x)
            visit(y * description.width + x, surface.AddressOf(x, y), surface.ElementSize());
    }
}

}  // namespace

u64 ViewHeap::CpuHandle(u32 index) const {
    return CpuStart() + index * device_.Call(slot::GetDescriptorSizeInBytes, ddi::DescriptorHeapType::Views);
}

u64 ViewHeap::GpuHandle(u32 index) const {
    return GpuStart() + (CpuHandle(index) - CpuStart());
}

void ViewHeap::Bind(const CommandList& list) const {
    BRIVO::HandleRecord* const heap = Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
}

void ViewHeap::SetTextureToRead(u32 index, const Resource& texture, ddi::Format format,
                                const ddi::TextureTarget& part) const {
    WriteTextureView(device_, texture, format, part, CpuHandle(index));
}

void ViewHeap::SetTextureToWrite(u32 index, const Resource& texture, ddi::Format format,
                                 const ddi::TextureTarget& part) const {
    const ddi::UnorderedAccessViewDescription view{.resource = texture.Handle(),
                                                   .format = format,
                                                   .dimension = ddi::ViewDimension::Texture2D,
                                                   .texture = part};
    device_.Call(slot::CreateUnorderedAccessView, &view, CpuHandle(index));
}

void ViewHeap::SetBufferToRead(u32 index, const Resource& buffer, Elements elements) const {
    auto view = DescribeBufferView<ddi::ShaderResourceViewDescription>(buffer, elements);
    view.componentMapping = ChannelsInOrder;
    device_.Call(slot::CreateShaderResourceView, &view, CpuHandle(index));
}

void ViewHeap::SetBufferToWrite(u32 index, const Resource& buffer, Elements elements) const {
    const auto view = DescribeBufferView<ddi::UnorderedAccessViewDescription>(buffer, elements);
    device_.Call(slot::CreateUnorderedAccessView, &view, CpuHandle(index));
}

std::vector<u64> ReadTexels(const Device& device, const Resource& texture, u32 slice) {
    std::vector<u64> texels(texture.Description().width * texture.Description().height);
    ForEachTexel(device, texture, slice, [&](u64 number, u64 address, u32 size) {
        device.GetRuntime().kernel.Read(address, &texels[number], size);
    });
    return texels;
}

void WriteTexels(const Device& device, const Resource& texture, std::span<const u64> texels, u32 slice) {
    ForEachTexel(device, texture, slice, [&](u64 number, u64 address, u32 size) {
        device.GetRuntime().kernel.Write(address, &texels[number], size);
    });
}

std::vector<u32> ReadDwords(const Device& device, const Resource& buffer) {
    std::vector<u32> dwords(buffer.Description().width / sizeof(u32));
    device.GetRuntime().kernel.Read(buffer.GpuAddress(), dwords.data(), dwords.size() * sizeof(u32));
    return dwords;
}

void WriteDwords(const Device& device, const Resource& buffer, const std::vector<u32>& dwords) {
    device.GetRuntime().kernel.Write(buffer.GpuAddress(), dwords.data(), dwords.size() * sizeof(u32));
}

}  // namespace sim
