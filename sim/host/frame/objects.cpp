#include "sim/host/frame/objects.h"

#include <utility>

#include "sim/slots.h"

namespace frame {

namespace {

void RequireNone(const std::vector<HRESULT>& errors) {
    if (!errors.empty()) throw Failure{errors.front()};
}

}  // namespace

void Require(HRESULT result) {
    if (result != S_OK) throw Failure{result};
}

void RequireNoErrors(const sim::Device& device) {
    RequireNone(device.GetRuntime().TakeErrors(device.RuntimeHandle()));
}

MappedBuffer::MappedBuffer(const sim::Device& device, u64 size, u32 flags)
    : Checked(device, sim::DescribeBuffer(size, flags), sim::UploadMemory) {
    Require(device.Call(slot::MapHeap, Heap(), &memory_));
}

void ShaderViews::Bind(const sim::CommandList& list) const {
    BRIVO::HandleRecord* const heap = Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
}

u64 ShaderViews::OffsetOf(u32 index) const {
    return index * device_.Call(slot::GetDescriptorSizeInBytes, ddi::DescriptorHeapType::Views);
}

void List::Transition(const sim::Resource& resource, u32 before, u32 after) const {
    const auto record = [&]<class Barrier>(slot::ListSlot<void(u32, const Barrier*)> entry) {
        const Barrier barrier{ddi::BarrierType::Transition, 0,      resource.Handle(),
                              ddi::AllSubresources,         before, after};
        list_.Call(entry, 1, &barrier);
    };
    if (device_.Version().Interface() <= ddi::Interface10) return record(slot::OlderResourceBarrier);
    record(slot::ResourceBarrier);
}

void List::Close() const {
    list_.Close();
    RequireNone(list_.TakeErrors());
}

void List::CloseAndExecute(const sim::CommandQueue& queue) const {
    Close();
    RequireNoErrors(device_);
    queue.Execute({&list_});
    RequireNoErrors(device_);
}

u32 RecordPresent(const sim::Device& device, const sim::CommandList& list, const sim::CommandQueue& queue,
                  const sim::Resource& image) {
    const ddi::PresentSource source{image.Handle()};
    const ddi::PresentDescription description{&source, 1};
    if (device.Version().Interface() <= ddi::Interface40) {
        auto output = sim::Unwritten<ddi::OlderPresentOutput>();
        list.Call(slot::OlderPresent, queue.Handle(), &description, &output);
        return output.start.sourceAllocation;
    }
    auto output = sim::Unwritten<ddi::PresentOutput>();
    auto contexts = sim::Unwritten<ddi::PresentContexts>();
    auto queues = sim::Unwritten<ddi::PresentHardwareQueues>();
    list.Call(slot::Present, queue.Handle(), &description, &output, &contexts, &queues);
    const bool isAnswered = output.sourceAllocations[0] != sim::Unwritten<u32>();  // else there was an error
    if (isAnswered && (output.overridesSyncInterval != 0 || output.backBufferMultiplicity != 0 ||
                       contexts.furtherContextCount != 0))
        throw std::runtime_error(
            "A present has another sync interval, back buffer or context than expected.");
    return output.sourceAllocations[0];
}

void WaitForGpu(const sim::Device& device) {
    sim::KernelDriver& kernel = device.GetRuntime().kernel;
    const std::lock_guard lock(kernel.mutex);
    const bool wasPaused = std::exchange(kernel.isGpuPaused, false);
    kernel.FinishPaging();
    kernel.RunGpu();
    kernel.gpu.memory.races.OrderAll();
    kernel.isGpuPaused = wasPaused;
}

}  // namespace frame
