#include "sim/command_list.h"

#include <array>

#include "sim/slots.h"

namespace sim {

using BRIVO::HandleRecord;

namespace {

// The arguments of an allocator and of a pool in interfaces that have both
constexpr u32 AllocatorFlags = 0;
constexpr struct {
    u32 engines = ddi::CommandListEngines::Graphics;
    u32 flags = 0;
} PoolArguments;
constexpr ddi::CreateCommandQueueArguments QueueArguments{.flags = ddi::CommandListEngines::Graphics,
                                                          .nodeMask = FirstNode};

constexpr u64 Garbage = 0xCDCDCDCD'CDCDCDCD;  // for reserved words

bool HasPools(const Device& device) {
    return device.Version().Interface() > ddi::Interface30;
}

}  // namespace

DeviceObject::~DeviceObject() {
    if (result_ != S_OK) return;
    device_.Call(destroy_, Handle());
}

CommandAllocator::CommandAllocator(const Device& device)
    : DeviceObject(device, device.Call(slot::CalcPrivateCommandAllocatorSize, &AllocatorFlags),
                   slot::DestroyCommandAllocator, [&](HandleRecord* handle) {
                       if (HasPools(device))
                           return device.Call(slot::CreateCommandAllocator, &AllocatorFlags, handle);
                       const ddi::OlderCreateCommandAllocatorArguments older{handle};
                       return device.Call(slot::OlderCreateCommandAllocator, &older);
                   }) {}

void CommandAllocator::Reset() {
    if (!HasPools(device_)) return device_.Entry(slot::OlderResetCommandAllocator)(Handle());
    device_.Call(slot::ResetCommandAllocator, Handle());
}

CommandPool::Object::Object(const Device& device)
    : DeviceObject(device, slot::CalcPrivateCommandPoolSize, slot::CreateCommandPool,
                   slot::DestroyCommandPool, PoolArguments) {}

CommandPool::CommandPool(const Device& device, const CommandAllocator& allocator)
    : allocator_(allocator.Handle()) {
    if (!HasPools(device)) return;
    if (object_.emplace(device).Result() == S_OK)
        device.Call(slot::SetObjectTargetPool, Handle(), allocator_);
}

CommandList::Object::Object(const Device& device, ddi::OlderCreateCommandListArguments arguments)
    : DeviceObject(device,
                   HasPools(device) ? device.Call(slot::CalcPrivateCommandListSize, &arguments.list)
                                    : device.Call(slot::CalcPrivateCommandListSize, &arguments),
                   slot::DestroyCommandList, [&](HandleRecord* handle) {
                       if (HasPools(device))
                           return device.Call(slot::CreateCommandList, &arguments.list, handle,
                                              arguments.runtimeCommandList);
                       arguments.commandList = handle;
                       return device.Call(slot::OlderCreateCommandList, &arguments);
                   }) {}

CommandList::CommandList(const Device& device, const CommandPool& pool, ddi::CommandListType type,
                         u32 engines)
    : device_(device),
      runtimeHandle_(device.GetRuntime().NewHandle()),
      engines_(type == ddi::CommandListType::Bundle ? 0 : engines),
      object_(device, {nullptr,
                       runtimeHandle_,
                       pool.Handle(),
                       {.type = type, .engines = engines, .nodeMask = FirstNode}}) {
    if (Result() != S_OK) return;
    // Without pools, a list is open as soon as it is created.
    if (HasPools(device)) {
        Reset(pool);
    } else {
        ClearState();
    }
}

const FunctionTable& CommandList::Table() const {
    const u64 table = device_.GetRuntime().CommandListTable(runtimeHandle_);
    return table == device_.bundleTable ? device_.bundle : device_.commandList;
}

std::vector<HRESULT> CommandList::TakeErrors() const {
    return device_.GetRuntime().TakeErrors(runtimeHandle_);
}

void CommandList::Reset(const CommandPool& pool) const {
    if (!HasPools(device_)) {
        const ddi::OlderResetCommandListArguments older{.allocator = pool.Handle(), .reserved = Garbage};
        Call(slot::OlderResetCommandList, &older);
    } else {
        const ddi::ResetCommandListArguments arguments{.pool = pool.Handle()};
        Call(slot::ResetCommandList, &arguments);
    }
    ClearState();
}

// Clears the state call by call, as the runtime does. The driver relies on it: the GPU still has the state of
// the previous list.
void CommandList::ClearState() const {
    constexpr std::array<f32, 4> BlendFactor{1, 1, 1, 1};
    const bool draws = engines_ == ddi::CommandListEngines::Graphics;
    if ((!draws && engines_ != ddi::CommandListEngines::Compute) ||
        device_.GetRuntime().HasErrors(runtimeHandle_))
        return;
    Call(slot::ClearRootArguments);
    Call(slot::SetDescriptorHeaps, 0, nullptr);
    Call(slot::SetPredication, nullptr, 0, ddi::PredicationOperation::EqualZero);
    if (!draws) return;
    Call(slot::IaSetTopology, ddi::PrimitiveTopology::Undefined);
    Call(slot::IaSetIndexBuffer, nullptr);
    Call(slot::IaSetVertexBuffers, 0, ddi::MaxVertexBufferViews, nullptr);
    Call(slot::SoSetTargets, 0, ddi::MaxStreamOutputBuffers, nullptr);
    Call(slot::RsSetViewports, 0, nullptr);
    Call(slot::RsSetScissorRects, 0, nullptr);
    Call(slot::OmSetRenderTargets, 0, nullptr, 0, nullptr);
    Call(slot::OmSetBlendFactor, &BlendFactor);
    Call(slot::OmSetStencilRef, 0);
}

void CommandList::Close() const {
    Call(slot::CloseCommandList);
}

void CommandList::WriteImmediate(u64 address, u32 value) const {
    const ddi::ImmediateWrite write{address, value};
    Call(slot::WriteBufferImmediate, 1, &write, nullptr);
}

CommandQueue::Object::Object(const Device& device, u64 runtimeHandle)
    : DeviceObject(device, device.Call(slot::CalcPrivateCommandQueueSize, &QueueArguments),
                   slot::DestroyCommandQueue, [&](HandleRecord* handle) {
                       if (device.Version().Interface() > ddi::Interface10)
                           return device.Call(slot::CreateCommandQueue, &QueueArguments, handle,
                                              runtimeHandle);
                       const ddi::OlderCreateCommandQueueArguments older{
                           handle, runtimeHandle, QueueArguments.flags, QueueArguments.nodeMask};
                       return device.Call(slot::OlderCreateCommandQueue, &older);
                   }) {}

CommandQueue::CommandQueue(const Device& device)
    : device_(device), object_(device, device.GetRuntime().NewHandle()) {}

void CommandQueue::Execute(std::initializer_list<const CommandList*> lists) const {
    std::vector<HandleRecord*> handles;
    for (const CommandList* list : lists) handles.push_back(list->Handle());
    Call(slot::ExecuteCommandLists, static_cast<u32>(handles.size()), handles.data());
}

}  // namespace sim
