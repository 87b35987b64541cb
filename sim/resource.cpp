#include "sim/resource.h"

#include "sim/slots.h"

namespace sim {

namespace {

using BRIVO::HandleRecord;

constexpr u32 FirstWithSessions = ddi::Interface30;

bool HasSessions(const Device& device) {
    return device.Version().Interface() >= FirstWithSessions;
}

ddi::HeapAndResourceSizes SizesOf(const Device& device, const ddi::HeapDescription* heap,
                                  const ddi::ResourceDescription* resource) {
    return HasSessions(device) ? device.Call(slot::CalcPrivateHeapAndResourceSizes, heap, resource, 0)
                               : device.Call(slot::OlderCalcPrivateHeapAndResourceSizes, heap, resource);
}

// As the runtime does before a committed resource is created.
u64 AskForSize(const Device& device, const ddi::ResourceDescription& description) {
    if (device.Version().Interface() >= ddi::Interface20) {
        ddi::ResourceAllocationInfo info{};
        device.Call(slot::CheckResourceAllocationInfo, &description, 0u, 0u, 1u, &info);
        return info.size + info.auxiliarySize;
    }
    ddi::ResourceAllocationInfoV1 info{};
    device.Call(slot::OlderCheckResourceAllocationInfo, &description, 0u, 0u, 1u, &info);
    return info.size + info.auxiliarySize;
}

}  // namespace

ddi::ResourceDescription DescribeBuffer(u64 size, u32 flags) {
    return {.dimension = ddi::ResourceDimension::Buffer,
            .width = size,
            .height = 1,
            .depthOrArraySize = 1,
            .mipCount = 1,
            .sampleCount = 1,
            .layout = ddi::TextureLayout::RowMajor,
            .flags = flags};
}

ddi::ResourceDescription DescribeTexture(ddi::Format format, u32 width, u32 height, u32 flags) {
    return {.dimension = ddi::ResourceDimension::Texture2D,
            .width = width,
            .height = height,
            .depthOrArraySize = 1,
            .mipCount = 1,
            .format = format,
            .sampleCount = 1,
            .flags = flags};
}

Resource::Resource(const Device& device, const ddi::ResourceDescription& description,
                   const ddi::HeapDescription& heap, const ddi::ClearValue* clearValue)
    : Resource(device, &description, &heap) {
    ddi::HeapDescription sized = heap;
    if (sized.size == 0) sized.size = AskForSize(device, description);
    Create(&sized, clearValue);
}

Resource::Resource(const Device& device, ddi::ResourceDescription description, const Resource& buffer,
                   u64 offset, const ddi::ClearValue* clearValue)
    : Resource(device, &description, nullptr) {
    description_.placementBuffer = buffer.Handle();
    description_.placementOffset = offset;
    Create(nullptr, clearValue);
}

Resource::Resource(const Device& device, const ddi::ResourceDescription& description, Reserved)
    : Resource(device, &description, nullptr) {
    Create(nullptr, nullptr);
}

Resource::Resource(const Device& device, const ddi::HeapDescription& heap, HeapOnly)
    : Resource(device, nullptr, &heap) {
    Create(&heap, nullptr);
}

Resource::Resource(const Device& device, const ddi::ResourceDescription* description,
                   const ddi::HeapDescription* heap)
    : device_(device),
      hasResource_(description != nullptr),
      hasHeap_(heap != nullptr),
      runtimeResource_(device.GetRuntime().NewHandle()),
      sizes_(SizesOf(device, heap, description)),
      heap_(std::max<u64>(sizes_.heap, sizeof(HandleRecord))),
      resource_(std::max<u64>(sizes_.resource, sizeof(HandleRecord))) {
    if (hasResource_) description_ = *description;
}

void Resource::Create(const ddi::HeapDescription* heap, const ddi::ClearValue* clearValue) {
    constexpr u32 FirstNode = 1;
    ddi::HeapDescription given{};
    if (heap != nullptr) {
        given = *heap;
        given.creationNodes = given.visibleNodes = FirstNode;
        heap = &given;
    }
    ddi::ResourceDescription* description = hasResource_ ? &description_ : nullptr;
    HandleRecord* resource = hasResource_ ? Handle() : nullptr;
    result_ = HasSessions(device_) ? device_.Call(slot::CreateHeapAndResource, heap, Heap(), runtimeResource_,
                                                  description, clearValue, 0, resource)
                                   : device_.Call(slot::OlderCreateHeapAndResource, heap, Heap(),
                                                  runtimeResource_, description, clearValue, resource);
}

Resource::Resource(const Device& device, const Resource& shared)
    : device_(device), hasResource_(true), hasHeap_(true), runtimeResource_(device.GetRuntime().NewHandle()) {
    KernelDriver& kernel = device.GetRuntime().kernel;
    const u32 allocation = shared.device_.Call(slot::CheckResourceAllocationHandle, shared.Handle());
    ddi::OpenedAllocation opened;
    {
        std::lock_guard lock(kernel.mutex);
        opened.allocation = kernel.OpenAllocation(allocation, runtimeResource_);
        opened.privateData = kernel.FindAllocation(opened.allocation).privateData.data();
    }
    const ddi::OpenHeapAndResourceArguments arguments{.count = 1, .allocations = &opened};
    result_ =
        HasSessions(device) && device.Version().Interface() > FirstWithSessions
            ? device.Call(slot::OpenHeapAndResource, &arguments, Heap(), runtimeResource_, 0, Handle())
            : device.Call(slot::OlderOpenHeapAndResource, &arguments, Heap(), runtimeResource_, Handle());
    if (result_ == S_OK) return;
    std::lock_guard lock(kernel.mutex);
    const ddi::DeallocateArguments close{.count = 1, .allocations = &opened.allocation};
    kernel.Deallocate(&close);
}

Resource::~Resource() {
    Destroy();
}

void Resource::Destroy() {
    if (result_ != S_OK) return;
    result_ = E_FAIL;
    device_.Call(slot::DestroyHeapAndResource, Heap(), hasResource_ ? Handle() : nullptr);
}

u64 Resource::GpuAddress() const {
    return device_.Call(slot::CheckResourceVirtualAddress, Handle());
}

ddi::ResourceAllocationInfo Resource::AllocationInfo() const {
    ddi::ResourceAllocationInfo info{};
    device_.Call(slot::CheckExistingResourceAllocationInfo, Handle(), &info);
    return info;
}

void* Resource::Map() const {
    void* memory = nullptr;
    return device_.Call(slot::MapHeap, Heap(), &memory) == S_OK ? memory : nullptr;
}

void Resource::Unmap() const {
    device_.Call(slot::UnmapHeap, Heap());
}

}  // namespace sim
