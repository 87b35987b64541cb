#include <cstdio>
#include <ostream>
#include <stdexcept>

#include "gpu/commands/streamer.h"
#include "sim/gpu/field_names.h"
#include "sim/gpu/stream.h"

namespace sim {

namespace {

std::string DescribeInstruction(u32 instruction) {
    using Alu = BRIVO::CmdAluProgram;
    const auto operand = [](u32 code) -> std::string {
        if (code == Alu::SourceA || code == Alu::SourceB) return code == Alu::SourceA ? "A" : "B";
        if (code == Alu::Accumulator || code == Alu::Carry)
            return code == Alu::Carry ? "Carry" : "Accumulator";
        return "R" + std::to_string(code);
    };
    const std::string first = operand(instruction >> 10 & 0x3FF), second = operand(instruction & 0x3FF);
    switch (instruction >> 20) {
        case Alu::Load:
        case Alu::Store:
            return first + " = " + second;
        case Alu::StoreInverted:
            return first + " = ~" + second;
        case Alu::Subtract:
            return "Accumulator = A - B";
        case Alu::Or:
            return "Accumulator = A | B";
        default:
            return Hex(instruction);
    }
}

template <class DescribeOne>
std::string DescribeEach(std::span<const u32> dwords, const char* separator, const DescribeOne& describe) {
    std::string text;
    for (const u32 dword : dwords) text += (text.empty() ? "" : separator) + describe(dword);
    return text;
}

// Commands that move a value are written as an assignment, with [address] for memory.
std::string Arguments(const Command& command) {
    const std::string_view name = command.Name();
    const auto memory = [&](std::size_t dword) { return "[" + Hex(command.Address(dword)) + "]"; };
    if (name == "CmdMemoryWrite")
        return memory(1) + " = " + DescribeEach(command.dwords.subspan(3), ", ", Hex);
    if (name == "CmdMemoryCopy") return memory(1) + " = " + memory(3);
    if (name == "CmdRegisterWrite") return RegisterName(command[1]) + " = " + Hex(command[2]);
    if (name == "CmdRegisterCopy") return RegisterName(command[2]) + " = " + RegisterName(command[1]);
    if (name == "CmdRegisterLoad") return RegisterName(command[1]) + " = " + memory(2);
    if (name == "CmdRegisterStore") return memory(2) + " = " + RegisterName(command[1]);
    if (name == "CmdAluProgram") return DescribeEach(command.dwords.subspan(1), "; ", DescribeInstruction);
    if (name == "CmdNoOperation") return command[0] != 0 ? "marker " + Hex(command[0]) : "";
    return DescribeFields(name, command.dwords);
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
