#pragma once

#include <array>
#include <span>
#include <vector>

#include "sim/shader/arithmetic.h"
#include "sim/shader/token_kernel.h"

// A token stream, decoded once so that threads run it quickly.

namespace sim::shader {

// The four components of a register.
using Vector = std::array<u32, 4>;

// A register that is bound to memory.
struct Declaration {
    enum class Layout { Constants, Raw, Structured, FloatTexture, IntegerTexture };

    RegisterClass registers;
    Layout layout;
    u32 name;  // in operands: the number of the register or, from model 5.1 on, of its range
    u32 number;
    u32 space = 0;
    u32 stride = 0;
    u32 size = 0;  // of constants and group-shared memory, in bytes
};

struct Operand {
    enum class Kind { Null, Register, Literal, Constants, Memory };

    Kind kind = Kind::Null;
    u32 index = 0;                  // of the register, or of the declaration
    u32 offset = 0;                 // of constants, in bytes
    u32 mask = 0;                   // of a destination
    Vector components{0, 1, 2, 3};  // those that a source selects; the values of a literal
    bool isNegated = false;
    bool isAbsolute = false;
};

struct Instruction {
    OpcodeToken token;
    const Arithmetic* arithmetic = nullptr;
    std::vector<Operand> operands;
    u32 target = 0;  // the instruction that a jump leads to
};

struct Program {
    // The registers of a thread
    enum Register : u32 { ThreadId, GroupId, ThreadIdInGroup, FirstTemporary };

    // Throws GpuFault for what is unknown, undeclared or malformed.
    static Program Decode(std::span<const u32> tokens);

    std::array<u32, 3> groupSize{};
    u32 registerCount = FirstTemporary;
    std::vector<Declaration> declarations;
    std::vector<Instruction> instructions;
};

}  // namespace sim::shader
