#pragma once

#include "ddi/command_list.h"

namespace BRIVO {

class CommandList;

void CopyBufferRegion(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size);

}  // namespace BRIVO
