#pragma once

#include "cmdlist/entry.h"
#include "queue/command_queue.h"

namespace BRIVO {

// Tells the runtime of a failure in a queue; silent when there is none to tell of.
[[gnu::cold]] void ReportQueueError(const HandleRecord* queue, HRESULT result) noexcept;

inline CommandQueue& QueueFromHandle(const HandleRecord* handle) {
    return ObjectFromHandle<CommandQueue>(handle);
}

template <auto Work>
inline constexpr auto QueueEntry = ObjectEntry<Work, QueueFromHandle, ReportQueueError>;

}  // namespace BRIVO
