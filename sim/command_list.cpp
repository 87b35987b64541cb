#include "sim/command_list.h"

#include <array>

namespace sim {

using BRIVO::HandleRecord;

DeviceObject::~DeviceObject() {
    if (result_ != S_OK) return;
    device_.core.Entry<void(HandleRecord*, HandleRecord*)>(destroySlot_)(device_.Handle(), Handle());
}

CommandAllocator::CommandAllocator(const Device& device) : DeviceObject(device, 29, u32{0}) {}

void CommandAllocator::Reset() {
    device_.core.Entry<void(HandleRecord*, HandleRecord*)>(32)(device_.Handle(), Handle());
}

CommandPool::CommandPool(const Device& device, const CommandAllocator& allocator)
    : DeviceObject(device, 92, std::array<u32, 2>{}) {
    using SetTarget = void(HandleRecord*, HandleRecord*, HandleRecord*);
    if (Result() != S_OK) return;
    device.core.Entry<SetTarget>(95)(device.Handle(), Handle(), allocator.Handle());
}

CommandList::CommandList(const Device& device, const CommandPool& pool, ddi::CommandListType type)
    : device_(device),
      runtimeHandle_(device.GetRuntime().NewHandle()),
      object_(device, {.type = type, .engines = ddi::CommandListEngines::Graphics}, runtimeHandle_) {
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
    Call<const ddi::ResetCommandListArguments*>(1, &arguments);
}

void CommandList::Close() const {
    Call<>(0);
}

void CommandList::WriteImmediate(u64 address, u32 value) const {
    const ddi::ImmediateWrite write{address, value};
    Call<u32, const ddi::ImmediateWrite*, const ddi::ImmediateWriteMode*>(56, 1, &write, nullptr);
}

CommandQueue::CommandQueue(const Device& device)
    : device_(device), object_(device, device.GetRuntime().NewHandle()) {}

void CommandQueue::Execute(std::initializer_list<const CommandList*> lists) const {
    std::vector<HandleRecord*> handles;
    for (const CommandList* list : lists) handles.push_back(list->Handle());
    using ExecuteCommandLists = void(HandleRecord*, u32, HandleRecord* const*);
    device_.queue.Entry<ExecuteCommandLists>(0)(Handle(), static_cast<u32>(handles.size()), handles.data());
}

}  // namespace sim
