#pragma once

#include "core/video_forwarding.h"

namespace BRIVO {

class Heap;

// The device-core entries that map the memory of heaps for the CPU.

void MapHeap(Device& device, VideoSlot video, HandleRecord* heap, void** address);
void UnmapHeap(Device& device, VideoSlot video, HandleRecord* heap);

// Ends a mapped heap's registration by its GPU address. Call this when the heap is destroyed.
void ForgetMappedHeap(Device& device, const Heap& heap);

}  // namespace BRIVO
