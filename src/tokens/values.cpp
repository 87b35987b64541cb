#include "tokens/values.h"

#include <algorithm>
#include <cassert>

namespace tokens {

namespace {

struct OperatorRow {
    Operator operation;
    Opcode ofFloat, ofInt, ofUint;
};

// For types that an operator does not support, its row repeats the opcode of another type.
using enum Opcode;
constexpr OperatorRow Operators[] = {
    {Operator::Add, Add, IntAdd, IntAdd},
    {Operator::Subtract, Add, IntAdd, IntAdd},  // with the right side negated
    {Operator::Multiply, Multiply, IntMultiply, IntMultiply},
    {Operator::Divide, Divide, Divide, Divide},
    {Operator::Min, Opcode::Min, IntMin, UintMin},
    {Operator::Max, Opcode::Max, IntMax, UintMax},
    {Operator::And, And, And, And},
    {Operator::Or, Or, Or, Or},
    {Operator::ShiftLeft, ShiftLeft, ShiftLeft, ShiftLeft},
    {Operator::ShiftRight, IntShiftRight, IntShiftRight, UintShiftRight},
    {Operator::Less, Less, IntLess, UintLess},
    {Operator::GreaterEqual, GreaterEqual, IntGreaterEqual, UintGreaterEqual},
    {Operator::Equal, Equal, IntEqual, IntEqual},
    {Operator::NotEqual, NotEqual, IntNotEqual, IntNotEqual},
};

bool IsLiteral(const Operand& operand) {
    return operand.file == RegisterFile::Literal;
}

// Literals take no modifier.
Operand Negated(Operand operand, Scalar type) {
    constexpr u32 FloatSign = 1u << 31;
    if (!IsLiteral(operand)) return operand.With(Modifier::Negate);
    for (u32& bits : operand.components) bits = type == Scalar::Float ? bits ^ FloatSign : 0 - bits;
    return operand;
}

Operand JoinLiterals(std::initializer_list<Operand> parts) {
    Operand joined{.file = RegisterFile::Literal, .count = 0};
    for (const Operand& part : parts) {
        for (u32 i = 0; i < part.count; ++i) joined.components[joined.count++] = part.components[i];
    }
    return joined.Slice(0, joined.count);
}

}  // namespace

Operand Apply(Operator operation, Scalar type, const Operand& left, const Operand& right) {
    const OperatorRow& row = *std::ranges::find(Operators, operation, &OperatorRow::operation);
    const Opcode opcode = type == Scalar::Float ? row.ofFloat : type == Scalar::Int ? row.ofInt : row.ofUint;
    return Writer::Current().Compute(opcode, left.count,
                                     {left, operation == Operator::Subtract ? Negated(right, type) : right});
}

Operand Convert(const Operand& value, Scalar from, Scalar to) {
    Writer& writer = Writer::Current();
    if (from == Scalar::Bool) {
        const u32 one = to == Scalar::Float ? std::bit_cast<u32>(1.0f) : 1;
        return writer.Compute(And, value.count, {value, Operand::Literal(one).Slice(0, value.count)});
    }
    if (from == Scalar::Float)
        return writer.Compute(to == Scalar::Int ? FloatToInt : FloatToUint, value.count, {value});
    if (to == Scalar::Float)
        return writer.Compute(from == Scalar::Int ? IntToFloat : UintToFloat, value.count, {value});
    return value;
}

Operand Join(std::initializer_list<Operand> parts) {
    if (std::ranges::all_of(parts, IsLiteral)) return JoinLiterals(parts);
    const Operand joined = Writer::Current().NewTemporary(4);
    u32 count = 0;
    for (const Operand& part : parts) {
        Assign(joined.Slice(count, part.count), part.MovedTo(count));
        count += part.count;
    }
    return joined.Slice(0, count);
}

Operand Copy(const Operand& value) {
    return Writer::Current().Compute(Move, value.count, {value});
}

void Assign(const Operand& variable, const Operand& value) {
    assert(variable.file == RegisterFile::Temporary);
    Writer::Current().Emit(Move, {variable.AsDestination(), value});
}

}  // namespace tokens
