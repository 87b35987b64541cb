#pragma once

#include "tokens/values.h"

// The built-in functions of shaders, except `Min`, `Max`, `Clamp` and `Select`: values.h has them.

namespace tokens {

template <u32 Count>
using Floats = Value<Scalar::Float, Count>;
template <u32 Count>
using Uints = Value<Scalar::Uint, Count>;

template <class Result>
Result Function(Opcode opcode, const Operand& argument, u32 controls = 0) {
    return Result(Writer::Current().Compute(opcode, Result::Components, {argument}, controls));
}

template <u32 Count>
Floats<Count> Abs(const Floats<Count>& value) {
    return Function<Floats<Count>>(Opcode::Move, value.Source().With(Modifier::Absolute));
}

template <u32 Count>
Floats<Count> Saturate(const Floats<Count>& value) {
    return Function<Floats<Count>>(Opcode::Move, value.Source(), Control::Saturate);
}

template <u32 Count>
Floats<Count> Sqrt(const Floats<Count>& value) {
    return Function<Floats<Count>>(Opcode::Sqrt, value.Source());
}

// Rounds to the nearest integer, and halves to the even one.
template <u32 Count>
Floats<Count> Round(const Floats<Count>& value) {
    return Function<Floats<Count>>(Opcode::RoundToEven, value.Source());
}

template <u32 Count>
Floats<Count> Pow(const Floats<Count>& base, f32 exponent) {
    const Floats<Count> logarithm = Function<Floats<Count>>(Opcode::Log2, base.Source()) * exponent;
    return Function<Floats<Count>>(Opcode::Exp2, logarithm.Source());
}

template <u32 Count>
Floats<Count> Lerp(const Floats<Count>& from, const Floats<Count>& to, const Float& share) {
    return from + (to - from) * share;
}

inline Float Dot(const Float3& a, const Float3& b) {
    return Float(Writer::Current().Compute(Opcode::Dot3, 1, {a.Source(), b.Source()}));
}

// Each component of the result has a half-precision number in its low 16 bits.
template <u32 Count>
Uints<Count> F32ToF16(const Floats<Count>& value) {
    return Function<Uints<Count>>(Opcode::FloatToHalf, value.Source());
}

template <u32 Count>
Floats<Count> F16ToF32(const Uints<Count>& bits) {
    return Function<Floats<Count>>(Opcode::HalfToFloat, bits.Source());
}

}  // namespace tokens
