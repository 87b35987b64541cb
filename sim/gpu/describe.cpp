#include <cstdio>
#include <ostream>
#include <stdexcept>

#include "sim/gpu/field_names.h"
#include "sim/gpu/stream.h"

namespace sim {

namespace {

std::string RegisterName(u32 offset) {
    if (offset >= 0x2600 && offset < 0x2680) {
        return "R" + std::to_string((offset - 0x2600) / 8) + (offset % 8 != 0 ? ".high" : "");
    }
    return "register " + Hex(offset);
}

// All dwords behind the header, without the zeros at the end.
std::string Words(std::span<const u32> dwords) {
    while (!dwords.empty() && dwords.back() == 0) dwords = dwords.first(dwords.size() - 1);
    std::string text;
    for (const u32 word : dwords) text += (text.empty() ? "" : " ") + Hex(word);
    return text;
}

std::string FlushFlags(const Command& command) {
    constexpr struct {
        unsigned bit;
        const char* name;
    } Flags[] = {{0, "depth"},         {2, "state"},         {3, "constants"},
                 {4, "vertex fetch"},  {5, "data"},          {7, "pipeline"},
                 {10, "textures"},     {11, "instructions"}, {12, "render targets"},
                 {18, "translations"}, {20, "stall"}};
    std::string text;
    for (const auto& flag : Flags) {
        if (base::Bit(command[1], flag.bit)) text += (text.empty() ? "" : ", ") + std::string(flag.name);
    }
    constexpr const char* Writes[] = {"", "data", "pixel count", "timestamp"};
    if (const u32 write = command[1] >> 14 & 3) {
        text += (text.empty() ? "" : "; ") + Hex(command.Address(2)) + " = " + Writes[write];
    }
    return text;
}

std::string Arguments(const Command& command) {
    const std::string_view name = command.Name();
    const std::span<const u32> body = command.dwords.subspan(1);
    if (name == "CmdBatchJump") {
        return ((command[0] & 0x400000) != 0 ? "calls " : "to ") + Hex(command.Address(1));
    }
    if (name == "CmdMemoryWrite") return Hex(command.Address(1)) + " = " + Words(body.subspan(2));
    if (name == "CmdMemoryCopy") return Hex(command.Address(1)) + " = [" + Hex(command.Address(3)) + "]";
    if (name == "CmdRegisterWrite") return RegisterName(command[1]) + " = " + Hex(command[2]);
    if (name == "CmdRegisterCopy") return RegisterName(command[2]) + " = " + RegisterName(command[1]);
    if (name == "CmdRegisterLoad") return RegisterName(command[1]) + " = [" + Hex(command.Address(2)) + "]";
    if (name == "CmdRegisterStore") return Hex(command.Address(2)) + " = " + RegisterName(command[1]);
    if (name == "CmdPipeFlush") return FlushFlags(command);
    if (name == "CmdPipelineSelect") return (command[0] & 3) == 2 ? "compute" : "3D";
    return HasFieldNames(name) ? DescribeFields(name, command.dwords) : Words(body);
}

}  // namespace

u32 Command::At(std::size_t i) const {
    if (i >= dwords.size())
        throw std::out_of_range(std::string(Name()) + " has no dword " + std::to_string(i) + ".");
    return dwords[i];
}

std::string Describe(const Command& command) {
    char text[80];
    std::snprintf(text, sizeof text, "%012llX  %-26s ",
                  static_cast<unsigned long long>(command.address & 0xFFFF'FFFF'FFFF), command.kind->name);
    std::string line = text + Arguments(command);
    line.erase(line.find_last_not_of(' ') + 1);
    return line;
}

std::ostream& operator<<(std::ostream& out, const Command& command) {
    return out << Describe(command);
}

}  // namespace sim
