#include "pipeline/background_build.h"

namespace BRIVO {

namespace {

struct BuildTask {
    std::shared_ptr<AsyncMeta> meta;
    std::function<void()> build;
};

void RunAsyncCompileTask(void* context) {
    const std::unique_ptr<BuildTask> task(static_cast<BuildTask*>(context));
    const std::lock_guard lock(task->meta->mutex);
    if (task->meta->hasOwner) static_cast<void>(Guard(task->build));
}

void FinishAsyncCompileTask(void* context) {
    delete static_cast<BuildTask*>(context);
}

}  // namespace

void PostBuild(DeviceTaskRing& tasks, DeviceTaskRing::Queue queue, std::shared_ptr<AsyncMeta> meta,
               std::function<void()> build) {
    auto task = std::make_unique<BuildTask>(std::move(meta), std::move(build));
    if (tasks.RequestDeviceTask(queue, RunAsyncCompileTask, FinishAsyncCompileTask, task.get()))
        static_cast<void>(task.release());
}

}  // namespace BRIVO
