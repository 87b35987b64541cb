#pragma once

#include <functional>
#include <memory>
#include <mutex>

#include "gpu/task_ring.h"

namespace BRIVO {

// Shared by a pipeline state and its queued builds, so that a build can see whether the state still exists.
struct AsyncMeta {
    // Held during a whole build, including its calls to the compiler and the runtime, so that the pipeline
    // state's destructor can wait for a running build by locking it.
    std::mutex mutex;
    bool hasOwner = true;
};

// Queues `build`, which may also run before this returns. It is dropped if its pipeline state is destroyed
// first or the runtime refuses the task. If the build fails, nothing is reported: draws keep using the
// programs that they have.
void PostBuild(DeviceTaskRing& tasks, DeviceTaskRing::Queue queue, std::shared_ptr<AsyncMeta> meta,
               std::function<void()> build);

}  // namespace BRIVO
