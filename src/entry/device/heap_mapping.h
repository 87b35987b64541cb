#pragma once

#include "core/video_forwarding.h"

namespace BRIVO {

class Heap;

// The device-core entries through which the processor reaches the memory of heaps.

void MapHeap(Device& device, VideoSlot video, HandleRecord* heap, void** address);
void UnmapHeap(Device& device, VideoSlot video, HandleRecord* heap);

// Mapped heaps are remembered by their GPU address until they are destroyed.
void ForgetMappedHeap(Device& device, const Heap& heap);

}  // namespace BRIVO
