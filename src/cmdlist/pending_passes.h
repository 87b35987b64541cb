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
    bool areBeingRecorded = false;  // the barriers of the passes themselves count for nothing
};

// Behind a transition to the present state. Under D3D9On12 the passes are recorded here and now.
void QueuePasses(CommandList& list, const Resource& image);
// Records the passes of all queued images. The application's bindings are lost.
void NotifyPendingResources(CommandList& list);

}  // namespace BRIVO
