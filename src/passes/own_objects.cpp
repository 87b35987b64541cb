#include "passes/own_objects.h"

#include <cstring>
#include <limits>

#include "base/bytes.h"

namespace BRIVO::passes {

namespace {

constexpr u32 HeapAlignment = 0x10000;
constexpr u32 HeapOfTextures = 2, HeapOfBuffers = 4;

ddi::ResourceDescription BufferOf(u64 size) {
    return {.dimension = ddi::ResourceDimension::Buffer, .width = size, .height = 1};
}

}  // namespace

OwnObjects::~OwnObjects() {
    for (std::size_t i = 0; i < residentGroups_; ++i) client_.Evict(groups_[i]);
    for (auto object = objects_.rbegin(); object != objects_.rend(); ++object) {
        if (object->exists) static_cast<void>(Guard([&] { Destroy(*object); }));
    }
}

void OwnObjects::Destroy(const Object& object) const {
    if (object.resource != nullptr)
        return client_.Call(pfn::DestroyHeapAndResource, object.Own(), object.resource);
    client_.Call(object.destroy, object.Own());
}

// Adds the object's entry before the object is created, so that nothing can fail between its creation and its
// registration.
OwnObjects::Object& OwnObjects::Add(std::size_t privateSize, DestroySlot destroy) {
    if (privateSize < sizeof(HandleRecord)) throw Exception(E_FAIL);
    objects_.push_back({std::make_unique<u64[]>(base::DivideUp(privateSize, sizeof(u64))), destroy});
    return objects_.back();
}

template <class Description>
Handle OwnObjects::Create(SizeSlot size, CreateSlot<Description> create, DestroySlot destroy,
                          const Description& description) {
    Object& object = Add(client_.Call(size, &description), destroy);
    ThrowIfFailed(client_.Call(create, &description, object.Own()));
    object.exists = true;
    return object.Own();
}

Handle OwnObjects::CreateRootSignature(Bindings bindings) {
    constexpr u32 Append = ~0u, Version11 = 2;
    constexpr u32 Clamp = ddi::TextureAddressMode::Clamp;
    const ddi::DescriptorRange ranges[] = {
        {.type = ddi::DescriptorRangeType::UnorderedAccess,
         .count = bindings.writtenViews,
         .tableOffset = Append},
        {.type = ddi::DescriptorRangeType::ShaderResources,
         .count = bindings.readViews,
         .tableOffset = Append},
    };
    const ddi::RootParameter parameters[] = {
        {.type = ddi::RootParameter::DescriptorTable, .table = {std::size(ranges), ranges}},
        {.type = ddi::RootParameter::Constants, .use = {.extra = bindings.constants}},
    };
    const ddi::StaticSampler pointSampler{.addressU = Clamp,
                                          .addressV = Clamp,
                                          .addressW = Clamp,
                                          .maxAnisotropy = 1,
                                          .comparisonFunction = ddi::Comparison::Never,
                                          .minLod = std::numeric_limits<f32>::lowest(),
                                          .maxLod = std::numeric_limits<f32>::max()};
    const ddi::RootSignatureDescription description{bindings.constants != 0 ? 2u : 1u, parameters, 1,
                                                    &pointSampler};
    return Create(pfn::CalcPrivateRootSignatureSize, pfn::CreateRootSignature, pfn::DestroyRootSignature,
                  ddi::CreateRootSignatureArguments{Version11, &description});
}

Handle OwnObjects::CreatePipeline(Handle rootSignature, std::span<const u32> code) {
    const ddi::CreateShaderArguments arguments{{.rootSignature = rootSignature, .code = code.data()}, {}};
    Object& shader = Add(client_.Call(pfn::CalcPrivateShaderSize, &arguments), pfn::DestroyShader);
    client_.Call(pfn::CreateComputeShader, &arguments, shader.Own());
    shader.exists = true;

    const ddi::PipelineStateDescription description{.computeShader = shader.Own(),
                                                    .rootSignature = rootSignature};
    Object& state =
        Add(client_.Call(pfn::CalcPrivatePipelineStateSize, &description), pfn::DestroyPipelineState);
    ThrowIfFailed(client_.Call(pfn::CreatePipelineState_v2, &description, state.Own(), 0));
    state.exists = true;
    return state.Own();
}

Handle OwnObjects::CreateDispatchSignature() {
    const ddi::IndirectArgument dispatch{ddi::IndirectArgument::Dispatch};
    return Create(pfn::CalcPrivateCommandSignatureSize, pfn::CreateCommandSignature,
                  pfn::DestroyCommandSignature,
                  ddi::CommandSignatureDescription{3 * sizeof(u32), 1, &dispatch});
}

Handle OwnObjects::CreateViewHeap(u32 count) {
    using Heap = ddi::DescriptorHeapDescription;
    return Create(pfn::CalcPrivateDescriptorHeapSize, pfn::CreateDescriptorHeap, pfn::DestroyDescriptorHeap,
                  Heap{ddi::DescriptorHeapType::Views, count, Heap::CpuVisible | Heap::GpuVisible});
}

Committed OwnObjects::CreateCommitted(ddi::HeapDescription heap, ddi::ResourceDescription resource) {
    constexpr u32 OptimizedForWriting = 1, OneNode = 1;
    resource.depthOrArraySize = resource.mipCount = 1;
    resource.sampleCount = 1;
    resource.flags = ddi::ResourceFlags::UnorderedAccess;
    resource.initialState = ddi::ResourceState::UnorderedAccess;
    ddi::ResourceAllocationInfo info{};
    client_.Call(pfn::CheckResourceAllocationInfo_v3, &resource, OptimizedForWriting, HeapAlignment, OneNode,
                 &info);
    heap.size = info.size + info.headerSize + info.auxiliarySize;
    heap.alignment = HeapAlignment;
    heap.memoryPool = 1;

    const ddi::HeapAndResourceSizes sizes =
        client_.Call(pfn::CalcPrivateHeapAndResourceSizes_v2, &heap, &resource, 0);
    const u64 heapWords = base::DivideUp(sizes.heap, sizeof(u64));
    Object& object = Add(heapWords * sizeof(u64) + sizes.resource, {});
    object.resource = reinterpret_cast<Handle>(object.memory.get() + heapWords);
    const ddi::ClearValue clearValue{resource.format};
    ThrowIfFailed(client_.Call(pfn::CreateHeapAndResource_v3, &heap, object.Own(), 0, &resource, &clearValue,
                               0, object.resource));
    object.exists = true;
    return {object.Own(), object.resource};
}

Committed OwnObjects::CreateTexture(ddi::Format format, u32 width, u32 height) {
    return CreateCommitted(
        {.flags = HeapOfTextures},
        {.dimension = ddi::ResourceDimension::Texture2D, .width = width, .height = height, .format = format});
}

Committed OwnObjects::CreateBuffer(u64 size) {
    return CreateCommitted({.flags = HeapOfBuffers}, BufferOf(size));
}

Committed OwnObjects::CreateZeroedBuffer(u64 size) {
    const Committed buffer = CreateCommitted(
        {.cpuPageProperty = ddi::HeapDescription::WriteCombined, .flags = HeapOfBuffers}, BufferOf(size));
    void* memory = nullptr;
    ThrowIfFailed(client_.Call(pfn::MapHeap, buffer.heap, &memory));
    std::memset(memory, 0, size);
    client_.Call(pfn::UnmapHeap, buffer.heap);
    return buffer;
}

// Holds the lock until the paging has ended, because other lists must wait for that too.
bool OwnObjects::MakeResident() noexcept {
    return !Failed(Guard([&] {
        const std::lock_guard lock(client_.residencyMutex);
        for (; residentGroups_ < groups_.size(); ++residentGroups_)
            client_.MakeResident(groups_[residentGroups_]);
    }));
}

}  // namespace BRIVO::passes
