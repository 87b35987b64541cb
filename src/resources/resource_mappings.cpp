#include "resources/resource_mappings.h"

#include "core/adapter.h"
#include "core/device.h"
#include "platform/memory.h"
#include "siblings/skm_allocation.h"

namespace BRIVO {

namespace {

using siblings::SkmMappingOperation;
using siblings::SkmResourceInfo;

siblings::SkmTranslationTable& TableOf(const Device& device) {
    siblings::SkmTranslationTable* table = device.translationTable.Get();
    if (table == nullptr) throw Exception(E_OUTOFMEMORY);
    return *table;
}

siblings::SkmReserveRangeRequest ReserveRange(const Device& device, u64 size,
                                              siblings::SkmBatchContext* context) {
    constexpr u32 ForPages = 1;
    const ddi::AddressWindow window = device.adapter.block.reservedResourceWindow;
    siblings::SkmReserveRangeRequest request{.pagingQueue = device.memory.PagingQueue(),
                                             .minimum = window.base,
                                             .maximum = window.end,
                                             .size = size,
                                             .reservationType = ForPages};
    siblings::SkmTranslationTable& table = TableOf(device);
    ThrowIfFailed(CallOutside([&] { return table.operations->ReserveRange(&table, context, &request, 1); }));
    return request;
}

void ReleaseRange(const Device& device, u64 address, u64 size) {
    const siblings::SkmReleaseRangeRequest request{.address = address, .size = size};
    siblings::SkmTranslationTable& table = TableOf(device);
    ThrowUnlessStarted(CallOutside([&] { return table.operations->ReleaseRange(&table, &request, 1); }));
}

void ChangeRange(const Device& device, const SkmMappingOperation& operation) {
    SkmResourceInfo& layout = *Require(operation.range.layout);
    const u64 size = siblings::GetAllocationSize(layout);
    if (operation.kind == SkmMappingOperation::ReserveRange) {
        layout.mappedAddress = ReserveRange(device, size, operation.context).address;
    } else if (layout.mappedAddress != 0) {
        ReleaseRange(device, std::exchange(layout.mappedAddress, 0), size);
    }
}

HRESULT ForwardTileOperation(const Device& device, SkmMappingOperation* operation) {
    ddi::EscapeArguments arguments{
        .device = device.runtimeHandle, .data = operation, .size = sizeof *operation};
    return device.kernel->Escape(device.adapter.block.runtimeAdapter, &arguments);
}

// Has the module map or unmap a surface. The request is empty because no tiles are named.
bool ChangeSurface(Device& device, SkmResourceInfo& layout,
                   decltype(siblings::SkmClientOperations::MapReserved) change) {
    siblings::SkmTileRequest request{};
    siblings::SkmBatchContext context{};
    return CallOutside([&] {
        return change(&device.memory.Layouts(), device.adapter.block.runtimeAdapter, &device, &request,
                      &context, &layout, ChangeReservedRange, 0);
    });
}

}  // namespace

HRESULT ChangeReservedRange(void* device, SkmMappingOperation* operation) {
    if (!operation->IsWellFormed()) return E_FAIL;
    const Device& owner = *static_cast<Device*>(device);
    if (owner.switches.tileUpdatesDirect) return ForwardTileOperation(owner, operation);
    if (operation->ChangesPages()) return E_FAIL;
    if (operation->kind > SkmMappingOperation::ReleaseRange) return S_OK;
    return Guard([&] { ChangeRange(owner, *operation); });
}

SwizzledRange::SwizzledRange(Device& device, const SkmResourceInfo& layout)
    : device_(device), size_(siblings::GetAllocationSize(layout)) {
    const siblings::SkmReserveRangeRequest range = ReserveRange(device, size_, nullptr);
    pagingFenceValue_ = range.pagingFenceValue;
    address_ = range.address;
}

void SwizzledRange::Map(const SkmResourceInfo& layout, u32 allocation, u64 offset, u64 heapAddress) {
    constexpr u32 OfAllocation = 2;
    siblings::SkmTranslationTable& table = TableOf(device_);
    siblings::SkmMappingPiece piece{.kind = OfAllocation};
    for (bool hasMore = true; hasMore;) {
        hasMore = layout.operations->NextMappingPiece(&layout, &piece);
        const siblings::SkmMapPagesRequest request{
            .address = address_ + piece.virtualOffset,
            .allocation = allocation,
            .offsetInPages = (offset + piece.allocationOffset) / platform::PageSize,
            .sizeInPages = piece.size / platform::PageSize,
            .protection = 1,
            .pagingFenceValue = pagingFenceValue_,
            .tag = heapAddress};
        ThrowIfFailed(CallOutside([&] { return table.operations->MapPages(&table, &request, 1); }));
    }
}

HRESULT SwizzledRange::Release() noexcept {
    const u64 address = std::exchange(address_, 0);
    return address != 0 ? Guard([&] { ReleaseRange(device_, address, size_); }) : S_OK;
}

ReservedSurface::ReservedSurface(Device& device, SkmResourceInfo& layout)
    : device_(device), layout_(&layout) {
    if (!ChangeSurface(device, layout, device.memory.Layouts().operations->MapReserved))
        throw Exception(E_OUTOFMEMORY);
}

HRESULT ReservedSurface::Release() noexcept {
    SkmResourceInfo* layout = std::exchange(layout_, nullptr);
    if (layout == nullptr) return S_OK;
    return Guard([&] {
        if (!ChangeSurface(device_, *layout, device_.memory.Layouts().operations->UnmapReserved))
            throw Exception(E_FAIL);
    });
}

PresentableMapping::PresentableMapping(Device& device, siblings::SkmMapRequest& request,
                                       SkmResourceInfo* layout, SkmResourceInfo* stencil)
    : PresentableMapping(device, layout, stencil) {
    siblings::SkmClient& client = device.memory.Layouts();
    const HRESULT result = CallOutside(
        [&] { return client.operations->MapGpuAddress(&client, &request, layoutCount_, layouts_); });
    ThrowUnlessStarted(result);
    address_ = request.addresses[0];
    if (result == E_PENDING) ThrowIfFailed(device.memory.WaitForPagingFence(request.pagingFenceValue));
}

HRESULT PresentableMapping::Release() noexcept {
    const u64 address = std::exchange(address_, 0);
    if (address == 0) return S_OK;
    return Guard([&] {
        const siblings::SkmUnmapRequest request{.address = address,
                                                .size = siblings::GetAllocationSize(*layouts_[0])};
        siblings::SkmClient& client = device_.memory.Layouts();
        ThrowUnlessStarted(CallOutside(
            [&] { return client.operations->UnmapGpuAddress(&client, &request, layoutCount_, layouts_); }));
    });
}

}  // namespace BRIVO
