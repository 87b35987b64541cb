#include "sim/resource.h"

#include "sim/slots.h"

namespace sim {

namespace {

using BRIVO::HandleRecord;

constexpr u32 FirstWithSessions = ddi::Interface30;

bool HasSessions(const Device& device) {
    return device.Version().Interface() >= FirstWithSessions;
}

// Returns the record in the form that it has in the device's version.
ddi::CastableResourceDescription Fit(const Device& device, const ddi::ResourceDescription& description,
                                     const std::vector<ddi::Format>& castableFormats) {
    constexpr std::size_t WithFeedbackRegion = 84;
    const ddi::CastableResourceDescription newest{
        description, {}, static_cast<u32>(castableFormats.size()), castableFormats.data()};
    const ddi::DdiVersion version = device.Version();
    if (version.word >= ddi::DdiVersion::Of(ddi::Interface80, 8).word) return newest;
    return EndingAt(version.Interface() >= ddi::Interface70 ? WithFeedbackRegion : sizeof description,
                    newest);
}

ddi::HeapAndResourceSizes SizesOf(const Device& device, const ddi::HeapDescription* heap,
                                  const ddi::CastableResourceDescription* resource) {
    return HasSessions(device) ? device.Call(slot::CalcPrivateHeapAndResourceSizes, heap, resource, 0)
                               : device.Call(slot::OlderCalcPrivateHeapAndResourceSizes, heap, resource);
}

// The size and layout that the runtime asks the driver for before it creates a resource. If the application
// leaves the layout to the driver, the resource is created with this one.
struct Room {
    u64 size;
    u32 layout;
};
template <class Info>
Room RoomIn(const Info& info) {
    return {info.size + info.auxiliarySize, info.layout};
}
Room AskForRoom(const Device& device, const ddi::CastableResourceDescription& description) {
    if (device.Version().Interface() >= ddi::Interface20) {
        auto info = Unwritten<ddi::ResourceAllocationInfo>();
        device.Call(slot::CheckResourceAllocationInfo, &description, 0u, 0u, FirstNode, &info);
        return RoomIn(info);
    }
    auto info = Unwritten<ddi::ResourceAllocationInfoV1>();
    device.Call(slot::OlderCheckResourceAllocationInfo, &description, 0u, 0u, FirstNode, &info);
    return RoomIn(info);
}

ddi::HeapDescription OnFirstNode(ddi::HeapDescription heap) {
    heap.creationNodes = heap.visibleNodes = FirstNode;
    return heap;
}

ddi::HeapAndResourceSizes OpenedSizesOf(const Device& device) {
    const ddi::OpenHeapAndResourceArguments arguments{.count = 1};
    return device.Call(slot::CalcPrivateOpenedHeapAndResourceSizes, &arguments, 0);
}

constexpr u32 ReadByShaders = ddi::ResourceFlags::ShaderResource;  // set unless the application forbids it

}  // namespace

ddi::ResourceDescription DescribeBuffer(u64 size, u32 flags) {
    return {.dimension = ddi::ResourceDimension::Buffer,
            .width = size,
            .height = 1,
            .depthOrArraySize = 1,
            .mipCount = 1,
            .sampleCount = 1,
            .layout = ddi::TextureLayout::RowMajor,
            .flags = ReadByShaders | flags};
}

ddi::ResourceDescription DescribeTexture(ddi::Format format, u32 width, u32 height, u32 flags) {
    return {.dimension = ddi::ResourceDimension::Texture2D,
            .width = width,
            .height = height,
            .depthOrArraySize = 1,
            .mipCount = 1,
            .format = format,
            .sampleCount = 1,
            .flags = ReadByShaders | flags};
}

Resource::Resource(const Device& device, const ddi::ResourceDescription& description,
                   const ddi::HeapDescription& heap, const ddi::ClearValue* clearValue,
                   std::vector<ddi::Format> castableFormats)
    : Resource(device, &description, &heap, std::move(castableFormats)) {
    ddi::HeapDescription sized = heap;
    if (sized.size == 0) sized.size = size_;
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
                   const ddi::HeapDescription* heap, std::vector<ddi::Format> castableFormats)
    : device_(device),
      castableFormats_(std::move(castableFormats)),
      description_(
          Fit(device, description != nullptr ? *description : ddi::ResourceDescription{}, castableFormats_)),
      hasResource_(description != nullptr),
      hasHeap_(heap != nullptr),
      runtimeResource_(device.GetRuntime().NewHandle()),
      sizes_(SizesOf(device, heap, hasResource_ ? &description_ : nullptr)),
      heap_(sizes_.heap),
      resource_(sizes_.resource) {
    if (!hasResource_) return;
    const Room room = AskForRoom(device, description_);
    size_ = room.size;
    if (description_.layout == ddi::TextureLayout::Unknown) description_.layout = room.layout;
}

// Passes handles for a heap and a resource, even if only one of them is created. The handle of the other one
// has no private memory.
void Resource::Create(const ddi::HeapDescription* heap, const ddi::ClearValue* clearValue) {
    const ddi::HeapDescription given = heap != nullptr ? OnFirstNode(*heap) : ddi::HeapDescription{};
    if (heap != nullptr) heap = &given;
    ddi::CastableResourceDescription* description = hasResource_ ? &description_ : nullptr;
    result_ = HasSessions(device_)
                  ? device_.Call(slot::CreateHeapAndResource, heap, heap_.Handle(), runtimeResource_,
                                 description, clearValue, 0, resource_.Handle())
                  : device_.Call(slot::OlderCreateHeapAndResource, heap, heap_.Handle(), runtimeResource_,
                                 description, clearValue, resource_.Handle());
}

Resource::Resource(const Device& device, const Resource& shared)
    : device_(device),
      hasResource_(true),
      hasHeap_(true),
      runtimeResource_(device.GetRuntime().NewHandle()),
      sizes_(OpenedSizesOf(device)),
      heap_(sizes_.heap),
      resource_(sizes_.resource) {
    KernelDriver& kernel = device.GetRuntime().kernel;
    const u32 allocation = shared.device_.Call(slot::CheckResourceAllocationHandle, shared.Handle());
    auto opened = Unwritten<ddi::OpenedAllocation>();
    {
        std::lock_guard lock(kernel.mutex);
        opened.allocation = kernel.OpenAllocation(allocation, runtimeResource_);
        const std::vector<u8>& privateData = kernel.FindAllocation(opened.allocation).privateData;
        opened.privateData = privateData.data();
        opened.privateDataSize = static_cast<u32>(privateData.size());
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
