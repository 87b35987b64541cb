#include <algorithm>

#include "siblings/skm.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/runtime/kernel_driver.h"

// The part of the kernel-mode driver that maps and unmaps memory at reserved GPU addresses.

namespace sim {

namespace {

using ddi::GpuAddressOperation;
using siblings::SkmMappingOperation;

GpuAddressOperation Translate(const SkmMappingOperation& operation) {
    switch (operation.kind) {
        case SkmMappingOperation::MapPages:
            return {.kind = GpuAddressOperation::Map,
                    .address = operation.map.rangeAddress + operation.map.rangeOffset,
                    .size = operation.map.size,
                    .target = static_cast<u32>(operation.map.allocation),
                    .allocationOffset = operation.map.allocationOffset};
        case SkmMappingOperation::UnmapPages:
            return {.kind = GpuAddressOperation::Unmap,
                    .address = operation.unmap.address,
                    .size = operation.unmap.size,
                    .target = GpuAddressOperation::ReadsZero};
        default:
            return {.kind = GpuAddressOperation::Copy,
                    .address = operation.copy.source,
                    .size = operation.copy.size,
                    .target = operation.copy.destination};
    }
}

// The first address that an operation remaps.
u64 DestinationOf(const GpuAddressOperation& operation) {
    return operation.kind == GpuAddressOperation::Copy ? operation.target : operation.address;
}

// How much of the allocation is mapped. If this is less than the range, the pages repeat.
u64 SizeInAllocation(const GpuAddressOperation& operation) {
    return operation.allocationSize != 0 ? std::min(operation.allocationSize, operation.size)
                                         : operation.size;
}

}  // namespace

void KernelDriver::Apply(const GpuAddressOperation& operation) {
    if (operation.kind == GpuAddressOperation::Copy) {
        // Reads all of the source first, because the destination may overlap it.
        std::vector<AddressSpace::Place> places;
        for (u64 done = 0; done < operation.size; done += places.back().size) {
            const auto place = addresses.Find(operation.address + done);
            if (!place) return;
            places.push_back(
                {place->memory, std::min(place->size, operation.size - done), place->allocation});
        }
        u64 address = operation.target;
        for (const auto& [memory, size, allocation] : places)
            addresses.Map(std::exchange(address, address + size), size, memory, allocation);
    } else if (operation.kind == GpuAddressOperation::Unmap) {
        addresses.Map(operation.address, operation.size, nullptr, 0);
    } else if (const auto entry = allocations_.find(static_cast<u32>(operation.target));
               entry != allocations_.end()) {
        const u64 part = SizeInAllocation(operation);
        for (u64 done = 0; done < operation.size; done += part) {
            addresses.Map(operation.address + done, std::min(part, operation.size - done),
                          entry->second.memory + operation.allocationOffset, entry->first);
        }
    }
}

void KernelDriver::ApplyUpdatesAt(u32 fence) {
    const auto entry = updatesAtFences_.find(fence);
    if (entry == updatesAtFences_.end()) return;
    for (auto& updates = entry->second; !updates.empty(); updates.pop_front()) {
        const auto& [value, update] = updates.front();
        if (!IsReached({fence, value})) return;
        for (const GpuAddressOperation& operation : update.operations) Apply(operation);
    }
    updatesAtFences_.erase(entry);
}

void KernelDriver::Check(const GpuAddressOperation& operation) {
    if (operation.kind > GpuAddressOperation::Copy) {
        Refuse("Unknown page-table operation " + std::to_string(operation.kind) + ".");
    }
    if (!addresses.Contains(DestinationOf(operation), operation.size)) {
        Refuse(Hex(DestinationOf(operation)) + " is not reserved.");
    }
    if (operation.kind == GpuAddressOperation::Unmap && operation.target != GpuAddressOperation::ReadsZero) {
        Refuse("Pages without memory have the protection " + Hex(operation.target) + ".");
    }
    if (operation.kind == GpuAddressOperation::Map &&
        operation.allocationOffset + SizeInAllocation(operation) >
            AllocationOf(static_cast<u32>(operation.target)).size) {
        Refuse("Pages past the end of allocation " + Hex(operation.target) + " are mapped.");
    }
}

// The update runs in parallel with the work of the context. It waits for the fence's value, unless a flag
// says otherwise, and sets the next value when it is done.
HRESULT KernelDriver::UpdateGpuAddress(const ddi::UpdateGpuAddressArguments* arguments) {
    RefuseUnlessZero("The update of GPU addresses", {arguments->reserved24, arguments->reserved32});
    RefuseFlags("An update of GPU addresses", arguments->flags, ddi::UpdateGpuAddressArguments::DoNotWait);
    AddressUpdate update{{arguments->operations, arguments->operations + arguments->count}};
    for (const GpuAddressOperation& operation : update.operations) Check(operation);
    ValueOf(arguments->fence);
    std::deque<Work>& updates = EngineOf(arguments->context).updates;
    if ((arguments->flags & ddi::UpdateGpuAddressArguments::DoNotWait) == 0)
        updates.push_back(Wait{{arguments->fence, arguments->fenceValue}});
    updates.push_back(std::move(update));
    updates.push_back(Signal{{arguments->fence, arguments->fenceValue + 1}});
    RunGpu();
    return S_OK;
}

SkmMappingOperation* KernelDriver::MappingOperationIn(const ddi::EscapeArguments& escape) {
    if (escape.size != sizeof(SkmMappingOperation)) return nullptr;
    auto* operation = static_cast<SkmMappingOperation*>(escape.data);
    return operation->version == 2 && operation->code == 19 ? operation : nullptr;
}

// Mappings change at the end of the internal batch that the queue has open, or at once if there is none.
HRESULT KernelDriver::CarryOut(SkmMappingOperation& operation) {
    constexpr u64 FirstReservedAddress = u64{3} << 40;
    if (operation.kind == SkmMappingOperation::ReserveRange) {
        siblings::SkmResourceInfo& layout = *operation.range.layout;
        const u64 size = LayoutSize(&layout, sizeof layout);
        const auto address = addresses.Reserve(size, FirstReservedAddress, 0);
        layout.mappedAddress = address.value_or(0);
        if (address && NeedsRangeWithMemory(layout)) BackWithMemory(*address, size);
        return address ? S_OK : E_OUTOFMEMORY;
    }
    if (operation.kind == SkmMappingOperation::ReleaseRange) {
        FreeRange(std::exchange(operation.range.layout->mappedAddress, 0));
        return S_OK;
    }
    const GpuAddressOperation change = Translate(operation);
    Check(change);
    const auto& [queue, batch, fence, fenceValue] = *operation.context;
    if (fence == 0) {
        Apply(change);
    } else {
        ValueOf(fence);
        updatesAtFences_[fence].emplace_back(fenceValue + 1, AddressUpdate{{change}});
        ApplyUpdatesAt(fence);
    }
    return S_OK;
}

}  // namespace sim
