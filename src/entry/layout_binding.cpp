#include "entry/layout_binding.h"

#include "entry/adapter.h"

namespace BRIVO {

namespace {

template <class Callback>
const void* Address(Callback* callback) {
    return reinterpret_cast<const void*>(callback);
}

siblings::SkmDeviceBinding Describe(const Adapter& adapter, const RuntimeMemory& memory, ddi::DdiVersion version) {
    const ddi::KernelCallbacks& kernel = memory.Kernel();
    siblings::SkmDeviceBinding binding{
        .runtimeAdapter = adapter.block.runtimeAdapter,
        .runtimeDevice = memory.RuntimeDevice(),
        .pagingQueue = memory.PagingQueue(),
        .pagingFence = memory.PagingFence(),
        .kernelCallbacks = {Address(kernel.Allocate), Address(kernel.Deallocate), Address(kernel.MapGpuAddress),
                            Address(kernel.FreeGpuAddress), Address(kernel.MakeResident), Address(kernel.Evict),
                            Address(kernel.ReserveGpuAddress), Address(kernel.UpdateGpuAddress),
                            Address(kernel.WaitFromCpu), Address(kernel.Lock), Address(kernel.Unlock),
                            Address(kernel.Escape)},
        .runtimeDevice2 = memory.RuntimeDevice(),
    };
    if (version.Interface() >= 0xC0014) {
        binding.allocate = Address(memory.CoreLayer().Allocate);
        binding.deallocate = Address(memory.CoreLayer().Deallocate);
    }
    return binding;
}

}  // namespace

LayoutBinding::LayoutBinding(Adapter& adapter, const RuntimeMemory& memory, ddi::DdiVersion version) {
    const siblings::SkmDeviceBinding binding = Describe(adapter, memory, version);
    std::lock_guard lock(adapter.addressSpaceMutex);
    u8* addressSpace = reinterpret_cast<u8*>(&adapter.block) + ddi::AddressSpaceOffset;
    siblings::SkmBindDescription description{&binding, addressSpace, 0, {}};
    std::memcpy(description.bindingBytes, adapter.block.bindingBytes, sizeof description.bindingBytes);

    siblings::SkmClient& client = memory.Layouts();
    CallOutside([&] { client.operations->BindDevice(&client, &description); });

    // Other devices read the area without a lock: it is written only when the module's answer differs.
    const void* answer = description.addressSpace;
    if (std::memcmp(addressSpace, answer, ddi::AddressSpaceSize) != 0) {
        std::memcpy(addressSpace, answer, ddi::AddressSpaceSize);
    }
}

}  // namespace BRIVO
