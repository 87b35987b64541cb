#include "passes/view_tables.h"

namespace BRIVO::passes {

ViewTables::ViewTables(const Client& client, OwnObjects& objects, u32 tables, u32 viewsOfTable)
    : client_(client),
      heap_(objects.CreateViewHeap(tables * viewsOfTable)),
      cpuStart_(client.Call(pfn::GetCpuDescriptorHandleForHeapStart, heap_)),
      gpuStart_(client.Call(pfn::GetGpuDescriptorHandleForHeapStart, heap_)),
      increment_(client.Call(pfn::GetDescriptorSizeInBytes, ddi::DescriptorHeapType::Views)),
      viewsOfTable_(viewsOfTable) {}

void ViewTables::SetTextureToRead(Place place, Handle texture, ddi::Format format, u32 slice) const {
    constexpr u32 ChannelsInOrder = 0x1688;
    const ddi::ShaderResourceViewDescription view{
        .resource = texture,
        .format = format,
        .dimension = ddi::ViewDimension::Texture2D,
        .componentMapping = ChannelsInOrder,
        .texture2D = {.firstSlice = slice, .mipCount = 1, .arraySize = 1}};
    client_.Call(pfn::CreateShaderResourceView, &view, CpuHandle(place));
}

void ViewTables::SetTextureToWrite(Place place, Handle texture, ddi::Format format, u32 slice) const {
    const ddi::UnorderedAccessViewDescription view{.resource = texture,
                                                   .format = format,
                                                   .dimension = ddi::ViewDimension::Texture2D,
                                                   .texture = {.firstSlice = slice, .sliceCount = 1}};
    client_.Call(pfn::CreateUnorderedAccessView, &view, CpuHandle(place));
}

void ViewTables::SetBufferToWrite(Place place, Handle buffer, ddi::Format format, u32 elements,
                                  u32 stride) const {
    const ddi::UnorderedAccessViewDescription view{
        .resource = buffer,
        .format = format,
        .dimension = ddi::ViewDimension::Buffer,
        .buffer = {.elementCount = elements,
                   .stride = stride,
                   .flags = stride == 0 ? ddi::BufferViewFlags::Raw : 0}};
    client_.Call(pfn::CreateUnorderedAccessView, &view, CpuHandle(place));
}

}  // namespace BRIVO::passes
