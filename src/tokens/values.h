#pragma once

#include <bit>
#include <concepts>

#include "tokens/writer.h"

// The values of a shader. Their operators write instructions for the GPU instead of computing a result.

namespace tokens {

enum class Scalar { Float, Int, Uint, Bool };  // true has all bits set

enum class Operator {
    Add,
    Subtract,
    Multiply,
    Divide,
    Min,
    Max,
    And,
    Or,
    ShiftLeft,
    ShiftRight,
    Less,
    GreaterEqual,
    Equal,
    NotEqual,
};

// The parts of the class templates below that need no template arguments.
Operand Apply(Operator operation, Scalar type, const Operand& left, const Operand& right);
Operand Convert(const Operand& value, Scalar from, Scalar to);
Operand Join(std::initializer_list<Operand> parts);
Operand Copy(const Operand& value);
void Assign(const Operand& variable, const Operand& value);

// C++ types that convert to `Type` implicitly: `bool` to Bool, integers to the others, fractions to Float.
template <class Number, Scalar Type>
concept LiteralOf = (Type == Scalar::Bool) == std::same_as<Number, bool> &&
                    (std::integral<Number> || std::is_enum_v<Number> ||
                     (Type == Scalar::Float && std::floating_point<Number>));

// One to four components that never change. A value keeps its register as long as the C++ object exists, so a
// loop can read values that were computed before it.
template <Scalar Type, u32 Count>
class Value {
  public:
    static constexpr Scalar ScalarType = Type;
    static constexpr u32 Components = Count;
    using Component = Value<Type, 1>;
    using Condition = Value<Scalar::Bool, Count>;

    // A number or a scalar is copied to all components.
    template <LiteralOf<Type> Number>
    Value(Number number) : operand_(Operand::Literal(BitsOf(number)).Slice(0, Count)) {}
    Value(const Component& scalar) requires(Count > 1) : operand_(scalar.Now().Slice(0, Count)) {}
    // Float4(color, alpha)
    template <class... Parts>
    requires(sizeof...(Parts) > 1) Value(const Parts&... parts) : operand_(Join({PartOf(parts)...})) {
        static_assert((ComponentsOf<Parts>() + ...) == Count);
    }
    // Converts the number as a cast does.
    template <Scalar From>
    requires(From != Type && Type != Scalar::Bool)
    explicit Value(const Value<From, Count>& other) : operand_(Convert(other.Now(), From, Type)) {}
    explicit Value(Operand operand) : operand_(std::move(operand)) {}
    Value(const Value& other) : operand_(other.Now()) {}
    Value& operator=(const Value&) = delete;

    // The operand for the next instruction only.
    const Operand& Source() const { return operand_; }
    // The operand for any later instruction. Copies a variable, because it may have changed by then.
    Operand Now() const { return isVariable_ ? Copy(operand_) : operand_; }

    Component operator[](u32 component) const { return Component(Now().Slice(component, 1)); }
    Component X() const { return (*this)[0]; }
    Component Y() const requires(Count > 1) { return (*this)[1]; }
    Component Z() const requires(Count > 2) { return (*this)[2]; }
    Component W() const requires(Count > 3) { return (*this)[3]; }
    Value<Type, 2> Xy() const requires(Count > 2) { return Value<Type, 2>(Now().Slice(0, 2)); }
    Value<Type, 3> Xyz() const requires(Count > 3) { return Value<Type, 3>(Now().Slice(0, 3)); }

    friend Value operator+(const Value& a, const Value& b) { return a.Number(Operator::Add, b); }
    friend Value operator-(const Value& a, const Value& b) { return a.Number(Operator::Subtract, b); }
    friend Value operator-(const Value& a) { return 0 - a; }
    friend Value operator*(const Value& a, const Value& b) { return a.Number(Operator::Multiply, b); }
    friend Value operator/(const Value& a, const Value& b) {
        static_assert(Type == Scalar::Float);
        return a.Number(Operator::Divide, b);
    }
    friend Value Min(const Value& a, const Value& b) { return a.Number(Operator::Min, b); }
    friend Value Max(const Value& a, const Value& b) { return a.Number(Operator::Max, b); }
    friend Value Clamp(const Value& a, const Value& low, const Value& high) { return Min(Max(a, low), high); }

    friend Value operator&(const Value& a, const Value& b) { return a.Bits(Operator::And, b); }
    friend Value operator|(const Value& a, const Value& b) { return a.Bits(Operator::Or, b); }
    friend Value operator<<(const Value& a, const Value& b) { return a.Bits(Operator::ShiftLeft, b); }
    friend Value operator>>(const Value& a, const Value& b) { return a.Bits(Operator::ShiftRight, b); }

    friend Condition operator<(const Value& a, const Value& b) { return a.Test(Operator::Less, b); }
    friend Condition operator>(const Value& a, const Value& b) { return b < a; }
    friend Condition operator>=(const Value& a, const Value& b) { return a.Test(Operator::GreaterEqual, b); }
    friend Condition operator<=(const Value& a, const Value& b) { return b >= a; }
    friend Condition operator==(const Value& a, const Value& b) { return a.Test(Operator::Equal, b); }
    friend Condition operator!=(const Value& a, const Value& b) { return a.Test(Operator::NotEqual, b); }

    // Both sides are always computed.
    friend Value operator&&(const Value& a, const Value& b) { return a.Logic(Operator::And, b); }
    friend Value operator||(const Value& a, const Value& b) { return a.Logic(Operator::Or, b); }
    friend Value operator!(const Value& a) { return a.Logic(Operator::Equal, false); }
    friend Value Select(const Condition& condition, const Value& ifTrue, const Value& ifFalse) {
        return Value(Writer::Current().Compute(Opcode::Select, Count,
                                               {condition.Source(), ifTrue.Source(), ifFalse.Source()}));
    }

  protected:
    bool isVariable_ = false;

  private:
    template <class Literal>
    static u32 BitsOf(Literal number) {
        if constexpr (Type == Scalar::Float) return std::bit_cast<u32>(static_cast<f32>(number));
        if constexpr (Type == Scalar::Bool) return number ? ~0u : 0;
        return static_cast<u32>(number);
    }
    template <class Part>
    static constexpr u32 ComponentsOf() {
        if constexpr (std::is_class_v<Part>) return Part::Components;
        return 1;
    }
    template <class Part>
    static Operand PartOf(const Part& part) {
        const Value<Type, ComponentsOf<Part>()>& value = part;
        return value.Source();
    }

    Value Number(Operator operation, const Value& right) const {
        static_assert(Type != Scalar::Bool);
        return Value(Apply(operation, Type, operand_, right.operand_));
    }
    Value Bits(Operator operation, const Value& right) const {
        static_assert(Type != Scalar::Float);
        return Number(operation, right);
    }
    Value Logic(Operator operation, const Value& right) const {
        static_assert(Type == Scalar::Bool);
        return Value(Apply(operation, Type, operand_, right.operand_));
    }
    Condition Test(Operator operation, const Value& right) const {
        return Condition(Apply(operation, Type, operand_, right.operand_));
    }

    const Operand operand_;
};

// A value that can be assigned to, also inside `If` and `Loop`.
template <class V>
class Variable : public V {
  public:
    explicit Variable(const V& first) : V(Copy(first.Source())) { this->isVariable_ = true; }
    Variable(const Variable& other) : Variable(static_cast<const V&>(other)) {}

    void operator=(const V& value) { Assign(this->Source(), value.Source()); }
    void operator=(const Variable& other) { Assign(this->Source(), other.Source()); }
    void operator+=(const V& value) { *this = *this + value; }
    void operator|=(const V& value) { *this = *this | value; }
};

using Bool = Value<Scalar::Bool, 1>;
using Float = Value<Scalar::Float, 1>;
using Float3 = Value<Scalar::Float, 3>;
using Float4 = Value<Scalar::Float, 4>;
using Int = Value<Scalar::Int, 1>;
using Int2 = Value<Scalar::Int, 2>;
using Int4 = Value<Scalar::Int, 4>;
using Uint = Value<Scalar::Uint, 1>;
using Uint2 = Value<Scalar::Uint, 2>;
using Uint3 = Value<Scalar::Uint, 3>;
using Uint4 = Value<Scalar::Uint, 4>;

}  // namespace tokens
