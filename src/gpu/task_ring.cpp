#include "gpu/task_ring.h"

#include <algorithm>

namespace BRIVO {

DeviceTaskRing::~DeviceTaskRing() {
    for (DeviceTask task; TakeNextDeviceTask(task);) task.discard(task.context);
}

bool DeviceTaskRing::RequestDeviceTask(Queue queue, Routine* run, Routine* discard, void* context) {
    if (!TakesWork()) return false;
    u64 serial;
    {
        std::lock_guard lock(mutex_);
        serial = ++lastSerial_;
        QueueOf(queue).push_back({serial, run, discard, context});
    }
    if (callbacks_.QueueBackgroundWork(runtimeDevice_, RunNextDeviceTask, DiscardNextDeviceTask, this) ==
        S_OK)
        return true;
    return !CancelDeviceTask(queue, serial);
}

// Removes a task for which the runtime has refused a callback. Each callback takes the next task in line, so
// an earlier callback may have taken this one. Then a callback is missing for another task: discards the next
// one and returns false.
bool DeviceTaskRing::CancelDeviceTask(Queue queue, u64 serial) {
    {
        std::lock_guard lock(mutex_);
        if (std::erase_if(QueueOf(queue),
                          [serial](const DeviceTask& task) { return task.serial == serial; }) != 0) {
            return true;
        }
    }
    DiscardNextDeviceTask(this);
    return false;
}

bool DeviceTaskRing::TakeNextDeviceTask(DeviceTask& task) {
    std::lock_guard lock(mutex_);
    for (std::deque<DeviceTask>& queue : queues_) {
        if (queue.empty()) continue;
        task = queue.front();
        queue.pop_front();
        return true;
    }
    return false;
}

void DeviceTaskRing::RunNextDeviceTask(void* ring) {
    if (DeviceTask task; static_cast<DeviceTaskRing*>(ring)->TakeNextDeviceTask(task)) task.run(task.context);
}

void DeviceTaskRing::DiscardNextDeviceTask(void* ring) {
    if (DeviceTask task; static_cast<DeviceTaskRing*>(ring)->TakeNextDeviceTask(task))
        task.discard(task.context);
}

}  // namespace BRIVO
