#pragma once

#include <array>

#include "ddi/front_end_block.h"

namespace layout {

// The windows of the GPU's address space, as they are stored in the front end's adapter block from
// ddi::AddressSpaceOffset on.
using AddressSpace = std::array<u8, ddi::AddressSpaceSize>;
AddressSpace MakeAddressSpace();

}  // namespace layout
