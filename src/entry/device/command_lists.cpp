#include "entry/device/command_lists.h"

#include "cmdlist/bundle.h"
#include "core/adapter.h"
#include "entry/device/entry.h"

namespace BRIVO {

namespace {

bool IsForVideo(u32 engines) {
    using Engines = ddi::CommandListEngines;
    return engines == Engines::VideoDecode || engines == Engines::VideoProcess ||
           engines == Engines::VideoEncode;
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

// Whether a list is the driver's own. Lists of the video module have the same kind of handle, but only the
// driver's objects start with a pointer to their handle.
bool IsOwn(const HandleRecord* handle) {
    return handle->object != nullptr && base::Load<const HandleRecord*>(handle->object) == handle;
}

}  // namespace

HRESULT CreateCommandList(Device& device, VideoSlot video, const ddi::CreateCommandListArguments* arguments,
                          HandleRecord* handle, u64 runtimeHandle) {
    *Require(handle) = {};
    if (IsForVideo(Require(arguments)->engines)) {
        video.Ask<HRESULT>(arguments, handle, runtimeHandle);
    } else {
        CreateList(device, *arguments, handle, runtimeHandle, nullptr);
    }
    return S_OK;
}

HRESULT CreateCommandList_v2(Device& device, VideoSlot video,
                             const ddi::OlderCreateCommandListArguments* arguments) {
    *Require(Require(arguments)->commandList) = {};
    if (IsForVideo(arguments->list.engines)) {
        video.Ask<HRESULT>(arguments);
    } else {
        CreateList(device, arguments->list, arguments->commandList, arguments->runtimeCommandList,
                   ObjectIfNamed<CommandAllocator>(arguments->allocator));
    }
    return S_OK;
}

void DestroyCommandList(Device& device, VideoSlot video, HandleRecord* handle) {
    if (!IsOwn(Require(handle))) return video.Ask<void>(handle);
    const ListObject& object = *static_cast<ListObject*>(handle->object);
    const u32 engines = object.engines;
    if (object.type == ddi::CommandListType::Bundle) {
        DestroyThroughRecord<Bundle>(handle);
    } else {
        DestroyThroughRecord<CommandList>(handle);
    }
    device.performance.Notify(PerformanceInterface::Destroyed, handle);
    if ((engines & ddi::CommandListEngines::Own) == 0) video.Tell<void>(handle);
}

void CreateCommandAllocator(Device& device, const void* arguments, HandleRecord* handle) {
    Require(arguments);
    CreateThroughRecord<CommandAllocator>(handle, device.memory);
}

void CreateCommandAllocator_v2(Device& device, const ddi::OlderCreateCommandAllocatorArguments* arguments) {
    CreateThroughRecord<CommandAllocator>(Require(arguments)->allocator, device.memory);
}

void ResetCommandAllocator(Device&, CommandAllocator& allocator) {
    allocator.ResetCommandAllocatorPools();
}

void ResetCommandAllocator_v2(HandleRecord* handle) {
    static_cast<void>(
        Guard([&] { ObjectFromHandle<CommandAllocator>(handle).ResetCommandAllocatorPools(); }));
}

void CreateCommandPool(Device&, const void* arguments, HandleRecord* handle) {
    Require(arguments);
    CreateThroughRecord<CommandPool>(handle);
}

void SetObjectTargetPool(Device&, CommandPool& pool, CommandAllocator& allocator) {
    pool.allocator = &allocator;
}

}  // namespace BRIVO
