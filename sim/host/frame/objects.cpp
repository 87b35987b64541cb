#include "sim/host/frame/objects.h"

namespace frame {

void Require(HRESULT result) {
    if (result != S_OK) throw Failure{result};
}

void RequireNone(const std::vector<HRESULT>& errors) {
    if (!errors.empty()) throw Failure{errors.front()};
}

void RequireNoErrors(const sim::Device& device) {
    RequireNone(device.GetRuntime().TakeErrors(device.RuntimeHandle()));
}

MappedBuffer::MappedBuffer(const sim::Device& device, u64 size, u32 flags)
    : Made(device, sim::DescribeBuffer(size, flags), sim::UploadMemory) {
    Require(device.Call(slot::MapHeap, Heap(), &memory_));
}

void ShaderViews::Bind(const sim::CommandList& list) const {
    BRIVO::HandleRecord* const heap = Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
}

u64 ShaderViews::OffsetOf(u32 index) const {
    return index * device_.Call(slot::GetDescriptorSizeInBytes, ddi::DescriptorHeapType::Views);
}

void Transition(const sim::Device& device, const sim::CommandList& list, const sim::Resource& resource,
                u32 before, u32 after) {
    const auto record = [&]<class Barrier>(slot::ListSlot<void(u32, const Barrier*)> entry) {
        const Barrier barrier{ddi::BarrierType::Transition, 0,      resource.Handle(),
                              ddi::AllSubresources,         before, after};
        list.Call(entry, 1, &barrier);
    };
    if (device.Version().Interface() <= ddi::Interface10) return record(slot::OlderResourceBarrier);
    record(slot::ResourceBarrier);
}

}  // namespace frame
