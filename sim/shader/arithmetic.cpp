#include "sim/shader/arithmetic.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>

#include "sim/gpu/element_format.h"

namespace sim::shader {

namespace {

u32 BitsOf(bool truth) {
    return truth ? ~0u : 0;
}
template <class Number>
u32 BitsOf(Number number) {
    return std::bit_cast<u32>(number);
}

template <class Number>
constexpr Arithmetic::Sources SourcesOf =
    std::is_same_v<Number, f32> ? Arithmetic::Floats : Arithmetic::Integers;

template <class Number, class Function>
constexpr Arithmetic Unary(u32 opcode, Function) {
    return {opcode, 1, SourcesOf<Number>,
            [](u32 a, u32, u32) { return BitsOf(Function{}(std::bit_cast<Number>(a))); }};
}

template <class Number, class Function>
constexpr Arithmetic Binary(u32 opcode, Function) {
    return {opcode, 2, SourcesOf<Number>, [](u32 a, u32 b, u32) {
                return BitsOf(Function{}(std::bit_cast<Number>(a), std::bit_cast<Number>(b)));
            }};
}

// Rounds towards zero and clamps to the integer's range; NaN becomes 0.
template <class Integer>
constexpr auto Truncate = [](f32 a) {
    using Limits = std::numeric_limits<Integer>;
    return static_cast<Integer>(std::isnan(a) ? 0 : std::clamp<double>(a, Limits::min(), Limits::max()));
};
constexpr auto Min = [](auto a, auto b) { return std::min(a, b); };
constexpr auto Max = [](auto a, auto b) { return std::max(a, b); };
constexpr auto ToFloat = [](auto a) { return static_cast<f32>(a); };
constexpr auto ShiftRight = [](auto a, auto b) { return a >> (b & 31); };

constexpr Arithmetic Instructions[] = {
    Binary<f32>(0x00, std::plus{}),                                                     // add
    Binary<u32>(0x01, std::bit_and{}),                                                  // and
    Binary<f32>(0x0E, std::divides{}),                                                  // div
    Binary<f32>(0x18, std::equal_to{}),                                                 // eq
    Unary<f32>(0x19, [](f32 a) { return std::exp2(a); }),                               // exp
    Unary<f32>(0x1B, Truncate<i32>),                                                    // ftoi
    Unary<f32>(0x1C, Truncate<u32>),                                                    // ftou
    Binary<f32>(0x1D, std::greater_equal{}),                                            // ge
    Binary<u32>(0x1E, std::plus{}),                                                     // iadd
    Binary<u32>(0x20, std::equal_to{}),                                                 // ieq
    Binary<i32>(0x21, std::greater_equal{}),                                            // ige
    Binary<i32>(0x22, std::less{}),                                                     // ilt
    Binary<i32>(0x24, Max),                                                             // imax
    Binary<i32>(0x25, Min),                                                             // imin
    Binary<u32>(0x26, std::multiplies{}),                                               // imul, its low half
    Binary<u32>(0x27, std::not_equal_to{}),                                             // ine
    Binary<u32>(0x29, [](u32 a, u32 b) { return a << (b & 31); }),                      // ishl
    Binary<i32>(0x2A, ShiftRight),                                                      // ishr
    Unary<i32>(0x2B, ToFloat),                                                          // itof
    Unary<f32>(0x2F, [](f32 a) { return std::log2(a); }),                               // log
    Binary<f32>(0x31, std::less{}),                                                     // lt
    Binary<f32>(0x33, [](f32 a, f32 b) { return std::fmin(a, b); }),                    // min
    Binary<f32>(0x34, [](f32 a, f32 b) { return std::fmax(a, b); }),                    // max
    {0x36, 1, Arithmetic::Floats, [](u32 a, u32, u32) { return a; }},                   // mov
    {0x37, 3, Arithmetic::Floats, [](u32 a, u32 b, u32 c) { return a != 0 ? b : c; }},  // movc
    Binary<f32>(0x38, std::multiplies{}),                                               // mul
    Binary<f32>(0x39, std::not_equal_to{}),                                             // ne
    Binary<u32>(0x3C, std::bit_or{}),                                                   // or
    Unary<f32>(0x40, [](f32 a) { return std::nearbyint(a); }),                          // round_ne
    Unary<f32>(0x4B, [](f32 a) { return std::sqrt(a); }),                               // sqrt
    Binary<u32>(0x4F, std::less{}),                                                     // ult
    Binary<u32>(0x50, std::greater_equal{}),                                            // uge
    Binary<u32>(0x53, Max),                                                             // umax
    Binary<u32>(0x54, Min),                                                             // umin
    Binary<u32>(0x55, ShiftRight),                                                      // ushr
    Unary<u32>(0x56, ToFloat),                                                          // utof
    Unary<f32>(0x82, [](f32 a) { return FloatToHalf(a); }),                             // f32tof16
    Unary<u32>(0x83, [](u32 a) { return HalfToFloat(a); }),                             // f16tof32
};

}  // namespace

const Arithmetic* Arithmetic::Find(Op opcode) {
    const auto found = std::ranges::find(Instructions, static_cast<u32>(opcode), &Arithmetic::opcode);
    return found != std::end(Instructions) ? found : nullptr;
}

}  // namespace sim::shader
