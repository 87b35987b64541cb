#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Makes the GPU write each value to its address. `modes`, one for each write, may be null.
void WriteBufferImmediate(CommandList& list, u32 count, const ddi::ImmediateWrite* writes,
                          const ddi::ImmediateWriteMode* modes);

// Copies 4 or 8 bytes, which are read and written as a whole.
void AtomicCopyBuffer(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size);

}  // namespace BRIVO
