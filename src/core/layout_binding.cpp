#include "core/layout_binding.h"

#include "core/adapter.h"

namespace BRIVO {

namespace {

siblings::SkmDeviceBinding Describe(const Adapter& adapter, const RuntimeMemory& memory,
                                    ddi::DdiVersion version) {
    const ddi::KernelCallbacks& kernel = memory.Kernel();
    siblings::SkmDeviceBinding binding{
        .runtimeAdapter = adapter.block.runtimeAdapter,
        .runtimeDevice = memory.RuntimeDevice(),
        .pagingQueue = memory.PagingQueue(),
        .pagingFence = memory.PagingFence(),
        .Allocate = kernel.Allocate,
        .Deallocate = kernel.Deallocate,
        .MapGpuAddress = kernel.MapGpuAddress,
        .FreeGpuAddress = kernel.FreeGpuAddress,
        .MakeResident = kernel.MakeResident,
        .Evict = kernel.Evict,
        .ReserveGpuAddress = kernel.ReserveGpuAddress,
        .UpdateGpuAddress = kernel.UpdateGpuAddress,
        .WaitFromCpu = kernel.WaitFromCpu,
        .Lock = kernel.Lock,
        .Unlock = kernel.Unlock,
        .Escape = kernel.Escape,
        .runtimeDevice2 = memory.RuntimeDevice(),
    };
    if (version.AllocatesThroughCoreLayer()) {
        binding.Allocate2 = memory.CoreLayer().Allocate;
        binding.Deallocate2 = memory.CoreLayer().Deallocate;
    }
    return binding;
}

}  // namespace

LayoutBinding::LayoutBinding(Adapter& adapter, const RuntimeMemory& memory, ddi::DdiVersion version) {
    const siblings::SkmDeviceBinding binding = Describe(adapter, memory, version);
    std::lock_guard lock(adapter.addressSpaceMutex);
    u8* addressSpace = reinterpret_cast<u8*>(&adapter.block) + ddi::AddressSpaceOffset;
    // Other devices read this area without a lock. So the module gets a copy, and the area is written only if
    // the result differs.
    alignas(u64) u8 copy[ddi::AddressSpaceSize];
    std::memcpy(copy, addressSpace, sizeof copy);
    siblings::SkmBindDescription description{&binding, copy, 0, {}};
    std::memcpy(description.bindingBytes, adapter.block.bindingBytes, sizeof description.bindingBytes);

    siblings::SkmClient& client = memory.Layouts();
    CallOutside([&] { client.operations->BindDevice(&client, &description); });

    const void* answer = description.addressSpace;
    if (std::memcmp(addressSpace, answer, ddi::AddressSpaceSize) != 0) {
        std::memcpy(addressSpace, answer, ddi::AddressSpaceSize);
    }
}

}  // namespace BRIVO
