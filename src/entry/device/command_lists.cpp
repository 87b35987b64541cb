#include "entry/device/command_lists.h"

#include "cmdlist/bundle.h"
#include "core/adapter.h"
#include "entry/device/entry.h"

namespace BRIVO {

namespace {

constexpr int CreateCommandListSlot = 37;
constexpr int DestroySlot = 38;

bool IsForVideo(u32 engines) {
    return engines == 16 || engines == 32 || engines == 64;
}

void CreateList(Device& device, const ddi::CreateCommandListArguments& arguments, HandleRecord* handle,
                u64 runtimeHandle, CommandAllocator* allocator) {
    const ListObject object{handle,
                            device,
                            runtimeHandle,
                            arguments.type,
                            arguments.engines,
                            arguments.identifier,
                            arguments.listFlags};
    switch (arguments.type) {
        case ddi::CommandListType::Commands:
            CreateThroughRecord<CommandList>(handle, object, allocator);
            break;
        case ddi::CommandListType::Bundle:
            CreateThroughRecord<Bundle>(handle, object);
            break;
        default:
            throw Exception(E_INVALIDARG);
    }
    device.coreLayer->SetCommandListDdiTable(
        runtimeHandle, device.adapter.runtimeListTables[static_cast<u32>(arguments.type)]);
    device.performance.Notify(PerformanceInterface::ListCreated, handle, static_cast<u32>(arguments.type));
}

// Lists of the video module come with the same kind of handle.
bool IsOwn(const HandleRecord* handle) {
    return handle->object != nullptr && base::Load<const HandleRecord*>(handle->object) == handle;
}

}  // namespace

HRESULT CreateCommandList(Device& device, const ddi::CreateCommandListArguments* arguments,
                          HandleRecord* handle, u64 runtimeHandle) {
    *Require(handle) = {};
    if (IsForVideo(Require(arguments)->engines)) {
        ForwardToVideo<HRESULT>(device, CreateCommandListSlot, device.handle, arguments, handle,
                                runtimeHandle);
    } else {
        CreateList(device, *arguments, handle, runtimeHandle, nullptr);
    }
    return S_OK;
}

HRESULT CreateCommandList_v2(Device& device, const ddi::OlderCreateCommandListArguments* arguments) {
    *Require(Require(arguments)->commandList) = {};
    if (IsForVideo(arguments->list.engines)) {
        ForwardToVideo<HRESULT>(device, CreateCommandListSlot, device.handle, arguments);
    } else {
        const HandleRecord* allocator = arguments->allocator;
        CreateList(device, arguments->list, arguments->commandList, arguments->runtimeCommandList,
                   allocator != nullptr ? &ObjectFromHandle<CommandAllocator>(allocator) : nullptr);
    }
    return S_OK;
}

void DestroyCommandList(Device& device, HandleRecord* handle) {
    if (!IsOwn(Require(handle))) return ForwardToVideo<void>(device, DestroySlot, device.handle, handle);
    const ListObject& object = *static_cast<ListObject*>(handle->object);
    const u32 engines = object.engines;
    if (object.type == ddi::CommandListType::Bundle) {
        DestroyThroughRecord<Bundle>(handle);
    } else {
        DestroyThroughRecord<CommandList>(handle);
    }
    device.performance.Notify(PerformanceInterface::Destroyed, handle);
    if ((engines & ddi::CommandListEngines::Own) == 0)
        TellVideo<void>(device, DestroySlot, device.handle, handle);
}

void CreateCommandAllocator(Device& device, const void* arguments, HandleRecord* handle) {
    Require(arguments);
    CreateThroughRecord<CommandAllocator>(handle, device.memory);
}

void CreateCommandAllocator_v2(Device& device, const ddi::OlderCreateCommandAllocatorArguments* arguments) {
    CreateThroughRecord<CommandAllocator>(Require(arguments)->allocator, device.memory);
}

void DestroyCommandAllocator(Device&, HandleRecord* handle) {
    DestroyThroughRecord<CommandAllocator>(handle);
}

void ResetCommandAllocator(Device&, HandleRecord* handle) {
    ObjectFromHandle<CommandAllocator>(handle).ResetCommandAllocatorPools();
}

void ResetCommandAllocator_v2(HandleRecord* handle) {
    Guard([&] { ObjectFromHandle<CommandAllocator>(handle).ResetCommandAllocatorPools(); });
}

void CreateCommandPool(Device&, const void* arguments, HandleRecord* handle) {
    Require(arguments);
    CreateThroughRecord<CommandPool>(handle);
}

void DestroyCommandPool(Device&, HandleRecord* handle) {
    DestroyThroughRecord<CommandPool>(handle);
}

void SetObjectTargetPool(Device&, HandleRecord* pool, HandleRecord* allocator) {
    ObjectFromHandle<CommandPool>(pool).allocator = &ObjectFromHandle<CommandAllocator>(allocator);
}

}  // namespace BRIVO
