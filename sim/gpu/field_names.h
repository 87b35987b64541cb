#pragma once

#include <span>
#include <string>
#include <string_view>
#include <typeinfo>

#include "base/types.h"

// Describes commands and states as text. The names are the driver's (field_list.h). Bits that have no name
// appear as "dword 3".

namespace sim {

// Lists the fields that are not 0. For the command "CmdComputeWalker", for example:
//   "IsPredicated, Kernel 3, IndirectData 0x1000; other bits: dword 5 0x20"
std::string DescribeFields(std::string_view command, std::span<const u32> dwords);
// "Timestamp.high", "R2", or "register 0x5000" if the driver has no name for it.
std::string RegisterName(u32 offset);

// "Pitch is 0xFF, not 0x7F; Width is 0x3, not 0x4"; empty when all bits are the same.
std::string Differences(const std::type_info& record, std::span<const u32> actual,
                        std::span<const u32> expected);
// EXPECT_EQ(sim::Differences<SurfaceStateDescriptor>(words, expected), "");
template <class Record>
std::string Differences(std::span<const u32> actual, std::span<const u32> expected) {
    return Differences(typeid(Record), actual, expected);
}

}  // namespace sim
