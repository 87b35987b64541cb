#include "sim/buffer.h"

#include "siblings/skm.h"

namespace sim {

namespace {

// The GPU addresses of these buffers, outside every address window that the driver uses.
constexpr u64 WindowStart = 0x6000'0000'0000;
constexpr u64 WindowEnd = 0x6FFF'FFFF'FFFF;

}  // namespace

Buffer::Buffer(Runtime& runtime, u64 size) : runtime_(runtime) {
    std::lock_guard lock(runtime.kernel.mutex);
    siblings::SkmResourceInfo layout{};
    layout.mainSize = size;
    ddi::AllocationDescription description{.privateData = &layout, .privateDataSize = sizeof layout};
    ddi::AllocateArguments<ddi::AllocationDescription> allocate{.count = 1, .descriptions = &description};
    runtime.kernel.Allocate(&allocate);
    allocation_ = description.allocation;
    const KernelDriver::Allocation& made = runtime.kernel.FindAllocation(allocation_);
    memory_ = made.memory;

    ddi::MapGpuAddressArguments map{.pagingQueue = runtime.kernel.runtimePagingQueue,
                                    .minimum = WindowStart,
                                    .maximum = WindowEnd,
                                    .allocation = allocation_,
                                    .sizeInPages = made.size / 4096};
    runtime.kernel.MapGpuAddress(&map);
    runtime.kernel.FinishPaging();
    address_ = map.address;
}

Buffer::~Buffer() {
    std::lock_guard lock(runtime_.kernel.mutex);
    const ddi::DeallocateArguments arguments{.count = 1, .allocations = &allocation_};
    runtime_.kernel.Deallocate(&arguments);
}

}  // namespace sim
