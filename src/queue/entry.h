#pragma once

#include "cmdlist/entry.h"
#include "queue/command_queue.h"

namespace BRIVO {

// Reports a failure in a queue to the runtime. Does nothing if the handle has no object.
[[gnu::cold]] void ReportQueueError(const HandleRecord* queue, HRESULT result) noexcept;

inline CommandQueue& QueueFromHandle(const HandleRecord* handle) {
    return ObjectFromHandle<CommandQueue>(handle);
}

template <auto Work>
inline constexpr auto QueueEntry = ObjectEntry<Work, QueueFromHandle, ReportQueueError>;

}  // namespace BRIVO
