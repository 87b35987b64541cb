#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "gpu/task_ring.h"

namespace BRIVO {

// Through which a build that waits for a thread of the runtime's learns that its pipeline state is gone.
struct AsyncMeta {
    // Held for the whole of a build, over calls of the compiler and the runtime: that is what the pipeline
    // state's destruction waits for.
    std::mutex mutex;
    bool hasOwner = true;
};

// `build` runs later or at once, unless its pipeline state goes first or the runtime will not have it. Nobody
// hears of a failure: draws go on with what they have.
void PostBuild(DeviceTaskRing& tasks, DeviceTaskRing::Queue queue, std::shared_ptr<AsyncMeta> meta,
               std::function<void()> build);

}  // namespace BRIVO
