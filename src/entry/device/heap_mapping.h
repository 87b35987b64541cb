#pragma once

#include "core/video_forwarding.h"

namespace BRIVO {

class Heap;

// The device-core entries that map the memory of heaps for the CPU.

void MapHeap(Device& device, VideoSlot video, HandleRecord* heap, void** address);
void UnmapHeap(Device& device, VideoSlot video, HandleRecord* heap);

// Removes the heap from the device's mapped heaps. Call this before the heap is destroyed.
void UnregisterMappedHeap(Device& device, const Heap& heap);

}  // namespace BRIVO
