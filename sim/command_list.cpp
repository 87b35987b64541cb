#include "sim/command_list.h"

#include <array>

#include "sim/slots.h"

namespace sim {

using BRIVO::HandleRecord;

namespace {

// As large as any form of the arguments of an allocator, a pool or a queue.
constexpr std::array<u64, 3> NoArguments{};

bool HasPools(const Device& device) {
    return device.Version().Interface() > ddi::Interface30;
}

}  // namespace

DeviceObject::~DeviceObject() {
    if (result_ != S_OK) return;
    device_.Call(destroy_, Handle());
}

CommandAllocator::CommandAllocator(const Device& device)
    : DeviceObject(device, device.Call(slot::CalcPrivateCommandAllocatorSize, &NoArguments),
                   slot::DestroyCommandAllocator, [&](HandleRecord* handle) {
                       if (HasPools(device))
                           return device.Call(slot::CreateCommandAllocator, &NoArguments, handle);
                       const ddi::OlderCreateCommandAllocatorArguments older{handle};
                       return device.Call(slot::OlderCreateCommandAllocator, &older);
                   }) {}

void CommandAllocator::Reset() {
    if (!HasPools(device_)) return device_.Entry(slot::OlderResetCommandAllocator)(Handle());
    device_.Call(slot::ResetCommandAllocator, Handle());
}

CommandPool::Object::Object(const Device& device)
    : DeviceObject(device, slot::CalcPrivateCommandPoolSize, slot::CreateCommandPool,
                   slot::DestroyCommandPool, NoArguments) {}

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
      object_(device, {nullptr, runtimeHandle_, pool.Handle(), {.type = type, .engines = engines}}) {
    // One that was created with its allocator is open already.
    if (Result() == S_OK && HasPools(device)) Reset(pool);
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
        const ddi::OlderResetCommandListArguments older{.allocator = pool.Handle()};
        return Call(slot::OlderResetCommandList, &older);
    }
    const ddi::ResetCommandListArguments arguments{.pool = pool.Handle()};
    Call(slot::ResetCommandList, &arguments);
}

void CommandList::Close() const {
    Call(slot::CloseCommandList);
}

void CommandList::WriteImmediate(u64 address, u32 value) const {
    const ddi::ImmediateWrite write{address, value};
    Call(slot::WriteBufferImmediate, 1, &write, nullptr);
}

CommandQueue::Object::Object(const Device& device, u64 runtimeHandle)
    : DeviceObject(device, device.Call(slot::CalcPrivateCommandQueueSize, &NoArguments),
                   slot::DestroyCommandQueue, [&](HandleRecord* handle) {
                       const ddi::CreateCommandQueueArguments arguments{};
                       if (device.Version().Interface() > ddi::Interface10)
                           return device.Call(slot::CreateCommandQueue, &arguments, handle, runtimeHandle);
                       const ddi::OlderCreateCommandQueueArguments older{handle, runtimeHandle};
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
