#include "queue/present.h"

#include "cmdlist/transfer/aux_resolves.h"
#include "queue/command_queue.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

struct Presented {
    u32 sourceAllocation;
    u32 destinationAllocation;
    bool addedGpuWork;
};

u32 AllocationOf(const Resource* resource) {
    return resource != nullptr ? resource->Allocation() : 0;
}

// Of several sources, the last one is shown.
const Resource* SourceOf(const ddi::PresentDescription& description) {
    if (description.sources == nullptr) return nullptr;
    return ObjectIfCreated<const Resource>(
        description.sources[std::max(description.sourceCount, 1u) - 1].resource);
}

Presented PreparePresent(CommandList& list, const ddi::PresentDescription& description) {
    const Resource* source = SourceOf(description);
    const bool resolves = source != nullptr && source->HasAuxiliary(AuxMask::FastClear | AuxMask::Lossless) &&
                          list.device.switches.resolvesAtPresent;
    if (resolves) {
        ResolveAuxSurface(list, *source, ddi::AllSubresources,
                          {.compression = source->HasAuxiliary(AuxMask::Lossless),
                           .fastClear = source->HasAuxiliary(AuxMask::FastClear)});
    }
    list.device.presentCount.fetch_add(1, std::memory_order_relaxed);
    return {AllocationOf(source), AllocationOf(ObjectIfCreated<const Resource>(description.destination)),
            resolves};
}

}  // namespace

void Present(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
             ddi::PresentOutput* output, ddi::PresentContexts* contexts,
             ddi::PresentHardwareQueues* hardwareQueues) {
    Require(output);
    const Presented presented = PreparePresent(list, *Require(description));
    output->sourceAllocations[0] = presented.sourceAllocation;
    output->destinationAllocations[0] = presented.destinationAllocation;
    output->addedGpuWork = presented.addedGpuWork;
    output->backBufferMultiplicity = output->overridesSyncInterval = output->syncInterval = 0;
    if (contexts != nullptr) *contexts = {.context = queue.GraphicsContext().ContextHandle()};
    if (hardwareQueues != nullptr)
        *hardwareQueues = {.count = 1, .queues = {queue.GraphicsContext().HardwareQueue()}};
}

void Present_v2(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
                ddi::OlderPresentOutput* output) {
    Present_v3(list, queue, description, &Require(output)->start);
    output->overridesSyncInterval = output->syncInterval = 0;
}

void Present_v3(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
                ddi::OldestPresentOutput* output) {
    Require(output);
    const Presented presented = PreparePresent(list, *Require(description));
    *output = {.sourceAllocation = presented.sourceAllocation,
               .destinationAllocation = presented.destinationAllocation,
               .context = queue.GraphicsContext().ContextHandle(),
               .addedGpuWork = presented.addedGpuWork};
}

}  // namespace BRIVO
