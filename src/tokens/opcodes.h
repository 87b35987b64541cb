#pragma once

#include "base/types.h"

// The numbers of the shader-model-5 token format, as far as the driver's own shaders use it.

namespace tokens {

enum class Opcode : u32 {
    Add = 0,
    And = 1,
    BreakIf = 3,
    Divide = 14,
    Dot3 = 16,
    Else = 18,
    EndIf = 21,
    EndLoop = 22,
    Equal = 24,
    Exp2 = 25,
    FloatToInt = 27,
    FloatToUint = 28,
    GreaterEqual = 29,
    IntAdd = 30,
    If = 31,
    IntEqual = 32,
    IntGreaterEqual = 33,
    IntLess = 34,
    IntMax = 36,
    IntMin = 37,
    IntMultiply = 38,
    IntNotEqual = 39,
    ShiftLeft = 41,
    IntShiftRight = 42,
    IntToFloat = 43,
    LoadTexture = 45,
    Log2 = 47,
    Loop = 48,
    Less = 49,
    Min = 51,
    Max = 52,
    Move = 54,
    Select = 55,
    Multiply = 56,
    NotEqual = 57,
    Or = 60,
    TextureSize = 61,
    Return = 62,
    RoundToEven = 64,
    Sqrt = 75,
    UintLess = 79,
    UintGreaterEqual = 80,
    UintMax = 83,
    UintMin = 84,
    UintShiftRight = 85,
    UintToFloat = 86,
    DeclareTexture = 88,
    DeclareConstantBuffer = 89,
    DeclareInput = 95,
    DeclareTemporaries = 104,
    DeclareGlobalFlags = 106,
    BufferSize = 121,
    FloatToHalf = 130,
    HalfToFloat = 131,
    DeclareGroupSize = 155,
    DeclareTypedUav = 156,
    DeclareRawUav = 157,
    DeclareStructuredUav = 158,
    DeclareGroupShared = 160,
    DeclareRawBuffer = 161,
    DeclareStructuredBuffer = 162,
    LoadTyped = 163,
    StoreTyped = 164,
    LoadRaw = 165,
    StoreRaw = 166,
    LoadStructured = 167,
    StoreStructured = 168,
    AtomicAdd = 180,  // atomic operations return the previous value
    AtomicExchange = 184,
    Synchronize = 190,
};

// What the first token of an instruction holds besides the opcode.
struct Control {
    static constexpr u32 Saturate = 1 << 13;
    static constexpr u32 IfNotZero = 1 << 18;
    static constexpr u32 Texture2D = 3 << 11;
    static constexpr u32 ReturnsUint = 2 << 11;
    static constexpr u32 RefactoringAllowed = 1 << 11;
    static constexpr u32 WaitForGroup = 1 << 11;
    static constexpr u32 FenceGroupShared = 1 << 12;
};
inline constexpr u32 InstructionLengthShift = 24;

enum class RegisterFile : u32 {
    Temporary = 0,
    Literal = 4,
    ShaderResource = 7,
    ConstantBuffer = 8,
    Null = 13,
    UnorderedAccess = 30,
    GroupShared = 31,
    DispatchThreadId = 32,
    GroupId = 33,
    GroupThreadId = 34,
};

enum class Modifier : u32 { None, Negate, Absolute };

// What a texture returns.
enum class ReturnType : u32 { Int = 3, Uint = 4, Float = 5 };

// The first token of a compute shader.
enum class ShaderModel : u32 { V5_0 = 0x00050050, V5_1 = 0x00050051 };

}  // namespace tokens
