#pragma once

#include <memory>
#include <vector>

namespace BRIVO {

class CommandList;
class PresentedImage;
class Resource;

// Images that a list has moved to the present state, and whose post-processing passes it has yet to record.
struct PendingPasses {
    std::vector<std::shared_ptr<PresentedImage>> images;  // in the order of their first barrier
    bool areBeingRecorded = false;  // if true, barriers queue no images: they are the passes' own
};

// Called after a transition to the present state. Queues the image's passes; under D3D9On12, records them at
// once.
void QueuePasses(CommandList& list, const Resource& image);
// Called after a transition out of the present state: the image is not presented yet.
void UnqueuePasses(CommandList& list, const Resource& image);
// Records the passes of all queued images. The application's bindings are lost.
void NotifyPendingResources(CommandList& list);

}  // namespace BRIVO
