#pragma once

#include "sim/gpu/bits.h"

// The simulated GPU's own definitions of shader-model-5 tokens, with the names of the assembly language. The
// driver has separate ones.

namespace sim::shader {

// Declarations, and instructions that need more than the table in arithmetic.cpp.
enum class Op : u32 {
    Breakc = 0x03,
    Dp3 = 0x10,
    Else = 0x12,
    Endif = 0x15,
    Endloop = 0x16,
    If = 0x1F,
    Imul = 0x26,
    Ld = 0x2D,
    Loop = 0x30,
    Resinfo = 0x3D,
    Ret = 0x3E,
    DclResource = 0x58,
    DclConstantBuffer = 0x59,
    DclInput = 0x5F,
    DclTemps = 0x68,
    DclGlobalFlags = 0x6A,
    Bufinfo = 0x79,
    DclThreadGroup = 0x9B,
    DclUavTyped = 0x9C,
    DclUavRaw = 0x9D,
    DclUavStructured = 0x9E,
    DclTgsmStructured = 0xA0,
    DclResourceRaw = 0xA1,
    DclResourceStructured = 0xA2,
    LdUavTyped = 0xA3,
    StoreUavTyped = 0xA4,
    LdRaw = 0xA5,
    StoreRaw = 0xA6,
    LdStructured = 0xA7,
    StoreStructured = 0xA8,
    ImmAtomicIadd = 0xB4,
    ImmAtomicExch = 0xB8,
    Sync = 0xBE,
};

// The first token of an instruction.
struct OpcodeToken {
    u32 bits;

    Op Opcode() const { return Op{FieldAt(bits, 0, 11)}; }
    u32 Dimension() const { return FieldAt(bits, 11, 5); }
    bool WaitsForGroup() const { return FieldAt(bits, 11, 1) != 0; }
    bool ReturnsUint() const { return FieldAt(bits, 11, 2) == 2; }
    bool Saturates() const { return FieldAt(bits, 13, 1) != 0; }
    bool TestsNonZero() const { return FieldAt(bits, 18, 1) != 0; }
    u32 Length() const { return FieldAt(bits, 24, 7); }
    bool IsExtended() const { return FieldAt(bits, 31, 1) != 0; }
};

// The first token of an operand.
struct OperandToken {
    enum Type : u32 {
        Temp = 0x00,
        Immediate32 = 0x04,
        Resource = 0x07,
        ConstantBuffer = 0x08,
        Null = 0x0D,
        UnorderedAccessView = 0x1E,
        ThreadGroupSharedMemory = 0x1F,
        ThreadId = 0x20,
        ThreadGroupId = 0x21,
        ThreadIdInGroup = 0x22,
    };
    enum Selection : u32 { Mask, Swizzle, SelectOne };
    u32 bits;

    u32 ComponentCount() const { return FieldAt(bits, 0, 2) == 2 ? 4 : FieldAt(bits, 0, 2); }
    u32 SelectionMode() const { return FieldAt(bits, 2, 2); }
    u32 WriteMask() const { return FieldAt(bits, 4, 4); }
    u32 Selected(u32 component) const { return FieldAt(bits, 4 + 2 * component, 2); }
    u32 OperandType() const { return FieldAt(bits, 12, 8); }
    u32 IndexCount() const { return FieldAt(bits, 20, 2); }
    bool HasComputedIndex() const { return FieldAt(bits, 22, 9) != 0; }
    bool IsExtended() const { return FieldAt(bits, 31, 1) != 0; }
};

// The token that extends an operand.
struct ModifierToken {
    u32 bits;

    bool Negates() const { return FieldAt(bits, 6, 1) != 0; }
    bool TakesAbsolute() const { return FieldAt(bits, 7, 1) != 0; }
};

inline constexpr u32 ComputeShader50 = 0x00050050, ComputeShader51 = 0x00050051;
inline constexpr u32 HeadTokens = 2;  // the version and the length
inline constexpr u32 Texture2DDimension = 3;
inline constexpr u32 SintReturn = 3, UintReturn = 4;

}  // namespace sim::shader
