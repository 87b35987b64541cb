#pragma once

#include <span>
#include <string>
#include <string_view>
#include <typeinfo>

#include "base/types.h"

// Commands and states in words that people read. The names are the driver's: the build lists them from its
// headers (tools/list_fields.awk). Bits that have no name show as "dword 3".

namespace sim {

// `record` is the name of a struct or of a kind of command: "SurfaceStateDescriptor", "CmdStageDataVS".
bool HasFieldNames(std::string_view record);
// The fields that are not 0, without a command's header: "Kernel 0x3, GroupsX 0x10".
std::string DescribeFields(std::string_view record, std::span<const u32> dwords);

// "Pitch is 0xFF, not 0x7F; Width is 0x3, not 0x4"; empty when all bits are the same.
std::string Differences(const std::type_info& record, std::span<const u32> actual,
                        std::span<const u32> expected);
// EXPECT_EQ(sim::Differences<SurfaceStateDescriptor>(words, expected), "");
template <class Record>
std::string Differences(std::span<const u32> actual, std::span<const u32> expected) {
    return Differences(typeid(Record), actual, expected);
}

}  // namespace sim
