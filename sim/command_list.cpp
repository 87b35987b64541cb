#include "sim/command_list.h"

#include <array>

namespace sim {

using BRIVO::HandleRecord;

DeviceObject::~DeviceObject() {
    if (result_ != S_OK) return;
    device_.Call(destroy_, Handle());
}

CommandAllocator::CommandAllocator(const Device& device)
    : DeviceObject(device, slot::CalcPrivateCommandAllocatorSize, slot::CreateCommandAllocator,
                   slot::DestroyCommandAllocator, u32{0}) {}

void CommandAllocator::Reset() {
    device_.Call(slot::ResetCommandAllocator, Handle());
}

CommandPool::CommandPool(const Device& device, const CommandAllocator& allocator)
    : DeviceObject(device, slot::CalcPrivateCommandPoolSize, slot::CreateCommandPool,
                   slot::DestroyCommandPool, std::array<u32, 2>{}) {
    if (Result() != S_OK) return;
    device.Call(slot::SetObjectTargetPool, Handle(), allocator.Handle());
}

CommandList::CommandList(const Device& device, const CommandPool& pool, ddi::CommandListType type,
                         u32 engines)
    : device_(device),
      runtimeHandle_(device.GetRuntime().NewHandle()),
      object_(device, {.type = type, .engines = engines}, runtimeHandle_) {
    if (Result() == S_OK) Reset(pool);
}

const FunctionTable& CommandList::Table() const {
    const u64 table = device_.GetRuntime().CommandListTable(runtimeHandle_);
    return table == device_.bundleTable ? device_.bundle : device_.commandList;
}

std::vector<HRESULT> CommandList::TakeErrors() const {
    return device_.GetRuntime().TakeErrors(runtimeHandle_);
}

void CommandList::Reset(const CommandPool& pool) const {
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

CommandQueue::CommandQueue(const Device& device)
    : device_(device), object_(device, device.GetRuntime().NewHandle()) {}

void CommandQueue::Execute(std::initializer_list<const CommandList*> lists) const {
    std::vector<HandleRecord*> handles;
    for (const CommandList* list : lists) handles.push_back(list->Handle());
    Call(slot::ExecuteCommandLists, static_cast<u32>(handles.size()), handles.data());
}

}  // namespace sim
