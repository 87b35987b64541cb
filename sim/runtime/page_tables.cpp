#include <algorithm>

#include "siblings/skm.h"
#include "sim/runtime/kernel_driver.h"

// The part of the kernel-mode driver that changes what lies behind reserved addresses.

namespace sim {

namespace {

using ddi::GpuAddressOperation;
using siblings::SkmMappingOperation;

GpuAddressOperation Translate(const SkmMappingOperation& operation) {
    switch (operation.kind) {
        case SkmMappingOperation::MapPages:
            return {GpuAddressOperation::Map, static_cast<u32>(operation.map.allocation),
                    operation.map.rangeAddress + operation.map.rangeOffset, operation.map.size,
                    operation.map.allocationOffset};
        case SkmMappingOperation::UnmapPages:
            return {GpuAddressOperation::Map, 0, operation.unmap.address, operation.unmap.size, 0};
        default:
            return {GpuAddressOperation::Copy, 0, operation.copy.destination, operation.copy.size,
                    operation.copy.source};
    }
}

}  // namespace

void KernelDriver::Apply(const GpuAddressOperation& operation) {
    if (operation.kind == GpuAddressOperation::Copy) {
        // All of the source is read first: the two may overlap.
        std::vector<AddressSpace::Place> places;
        for (u64 done = 0; done < operation.size; done += places.back().size) {
            const auto place = addresses.Find(operation.source + done);
            if (!place) return;
            places.push_back(
                {place->memory, std::min(place->size, operation.size - done), place->allocation});
        }
        u64 address = operation.address;
        for (const auto& [memory, size, allocation] : places)
            addresses.Map(std::exchange(address, address + size), size, memory, allocation);
    } else if (operation.allocation == 0) {
        addresses.Map(operation.address, operation.size, nullptr, 0);
    } else if (const auto entry = allocations_.find(operation.allocation); entry != allocations_.end()) {
        addresses.Map(operation.address, operation.size, entry->second.memory + operation.source,
                      operation.allocation);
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

HRESULT KernelDriver::UpdateGpuAddress(const ddi::UpdateGpuAddressArguments* arguments) {
    AddressUpdate update{{arguments->operations, arguments->operations + arguments->count}};
    for (const GpuAddressOperation& operation : update.operations) {
        if (!addresses.Contains(operation.address, operation.size)) {
            Refuse(Hex(operation.address) + " is not reserved.");
        }
        if (operation.kind == GpuAddressOperation::Map && operation.allocation != 0 &&
            operation.source + operation.size > AllocationOf(operation.allocation).size) {
            Refuse("Pages behind the end of allocation " + Hex(operation.allocation) + " are mapped.");
        }
    }
    if (arguments->fence == 0) {
        for (const GpuAddressOperation& operation : update.operations) Apply(operation);
    } else if (arguments->context == 0) {
        ValueOf(arguments->fence);
        updatesAtFences_[arguments->fence].emplace_back(arguments->waitValue, std::move(update));
        ApplyUpdatesAt(arguments->fence);
    } else {
        std::deque<Work>& updates = EngineOf(arguments->context).updates;
        updates.push_back(Wait{{arguments->fence, arguments->waitValue}});
        updates.push_back(std::move(update));
        updates.push_back(Signal{{arguments->fence, arguments->signalValue}});
        RunGpu();
    }
    return S_OK;
}

SkmMappingOperation* KernelDriver::MappingOperationIn(const ddi::EscapeArguments& escape) {
    if (escape.size != sizeof(SkmMappingOperation)) return nullptr;
    auto* operation = static_cast<SkmMappingOperation*>(escape.data);
    return operation->version == 2 && operation->code == 19 ? operation : nullptr;
}

// Pages change with the internal batch that the queue has open.
HRESULT KernelDriver::CarryOut(SkmMappingOperation& operation) {
    constexpr u64 FirstReservedAddress = u64{3} << 40;
    if (operation.kind == SkmMappingOperation::ReserveRange) {
        siblings::SkmResourceInfo& layout = *operation.range.layout;
        const auto address = addresses.Reserve(LayoutSize(&layout, sizeof layout), FirstReservedAddress, 0);
        layout.mappedAddress = address.value_or(0);
        return address ? S_OK : E_OUTOFMEMORY;
    }
    if (operation.kind == SkmMappingOperation::ReleaseRange) {
        addresses.Free(std::exchange(operation.range.layout->mappedAddress, 0));
        return S_OK;
    }
    const GpuAddressOperation change = Translate(operation);
    const ddi::UpdateGpuAddressArguments update{.fence = operation.context->batchFence,
                                                .count = 1,
                                                .operations = &change,
                                                .waitValue = operation.context->batchFenceValue + 1};
    return UpdateGpuAddress(&update);
}

}  // namespace sim
