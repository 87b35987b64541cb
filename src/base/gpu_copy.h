#pragma once

#include "base/types.h"

// Copies into write-combined GPU memory with stores that bypass the caches. Issues no fence: the caller needs
// one before another thread or the GPU reads the memory.
void StreamCopyToGpuMemory(void* destination, const void* source, std::size_t count);

// Copies large command payloads; bypasses the caches only above 512 KB. Nothing uses it yet.
void FastMemCopy(void* destination, const void* source, std::size_t count);
