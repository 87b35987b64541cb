#include <cmath>

#include "tests/tokens/shader_test.h"

namespace tokens {
namespace {

// The writer and the simulated GPU could agree on a wrong opcode. So an independent translator, too, has to
// recognize each operation.
class OperationsTest : public ShaderTest {
  protected:
    template <class Number>
    using ValueFor = std::conditional_t<std::is_same_v<Number, f32>, Float,
                                        std::conditional_t<std::is_same_v<Number, i32>, Int, Uint>>;

    template <class Number, class Result>
    struct Case {
        Number a, b;
        Result result;
    };

    template <class Number, class Result = Number, class Operation>
    void Expect(const char* translation, Operation operation, std::vector<Case<Number, Result>> cases) {
        using V = ValueFor<Number>;
        const auto code = WriteShader([&] { Output.Store(0, operation(Input.Get<V>(0), Input.Get<V>(1))); });
        SCOPED_TRACE(translation);
        std::string listing;
        EXPECT_TRUE(sim::IsValidShader(code, &listing));
        EXPECT_THAT(listing, testing::HasSubstr(std::string(" ") + translation + " "));
        for (const auto& [a, b, result] : cases) {
            EXPECT_THAT(Dispatch(code, {std::bit_cast<u32>(a), std::bit_cast<u32>(b)}), testing::IsEmpty());
            EXPECT_EQ(app->buffer.At<Result>(), result) << "of " << a << " and " << b;
        }
    }
};

#define OF_A_B(expression) \
    []([[maybe_unused]] const auto& a, [[maybe_unused]] const auto& b) { return expression; }

constexpr u32 Yes = ~0u, No = 0, High = 0x80000000;

TEST_F(OperationsTest, OfFloatsAreCorrect) {
    Expect<f32>("OpFAdd", OF_A_B(a + b - 0.25f), {{1.5f, 2, 3.25f}});
    Expect<f32>("OpFNegate", OF_A_B(a - b), {{1.5f, 2, -0.5f}});
    Expect<f32>("OpFMul", OF_A_B(a * b), {{1.5f, -2, -3}});
    Expect<f32>("OpFDiv", OF_A_B(a / b), {{3, 2, 1.5f}});
    Expect<f32>("NMin", OF_A_B(Min(a, b)), {{-3, -2, -3}, {NAN, 2, 2}});
    Expect<f32>("NMax", OF_A_B(Max(a, b)), {{-3, -2, -2}, {NAN, 2, 2}});
    Expect<f32>("FAbs", OF_A_B(Abs(a)), {{-3, 0, 3}, {3, 0, 3}});
    Expect<f32>("NClamp", OF_A_B(Saturate(a)), {{-3, 0, 0}, {0.5f, 0, 0.5f}, {3, 0, 1}, {NAN, 0, 0}});
    Expect<f32>("Sqrt", OF_A_B(Sqrt(a)), {{6.25f, 0, 2.5f}});
    Expect<f32>("RoundEven", OF_A_B(Round(a)), {{2.5f, 0, 2}, {3.5f, 0, 4}, {-0.7f, 0, -1}});
    Expect<f32>("Log2", OF_A_B(Pow(a, 1.5f)), {{4, 0, 8}, {0, 0, 0}});
    Expect<f32>("Exp2", OF_A_B(Pow(a, -1)), {{4, 0, 0.25f}});
    Expect<f32>("OpDot", OF_A_B(Dot(Float3(a, b, 1), Float3(100, 10, 1))), {{3, 2, 321}});
    Expect<f32>("OpSelect", OF_A_B(Select(a > 0, a, b)), {{3, 2, 3}, {-3, 2, 2}});
}

TEST_F(OperationsTest, OfIntegersAreCorrect) {
    Expect<u32>("OpIAdd", OF_A_B(a + b - 1), {{~0u, 3, 1}});
    Expect<i32>("OpSNegate", OF_A_B(a - b), {{2, 5, -3}});
    Expect<i32>("OpIMul", OF_A_B(a * b), {{-3, 5, -15}, {0x10001, 0x10000, 0x10000}});
    Expect<i32>("SMin", OF_A_B(Min(a, b)), {{-1, 2, -1}});
    Expect<i32>("SMax", OF_A_B(Max(a, b)), {{-1, 2, 2}});
    Expect<u32>("UMin", OF_A_B(Min(a, b)), {{High, 2, 2}});
    Expect<u32>("UMax", OF_A_B(Max(a, b)), {{High, 2, High}});
    Expect<u32>("OpBitwiseAnd", OF_A_B(a & b), {{12, 10, 8}});
    Expect<u32>("OpBitwiseOr", OF_A_B(a | b), {{12, 10, 14}});
    Expect<u32>("OpShiftLeftLogical", OF_A_B(a << b), {{3, 31, High}, {3, 33, 6}});
    Expect<u32>("OpShiftRightLogical", OF_A_B(a >> b), {{High, 30, 2}});
    Expect<i32>("OpShiftRightArithmetic", OF_A_B(a >> b), {{-3, 1, -2}});
}

TEST_F(OperationsTest, ComparisonsAreCorrect) {
    Expect<f32, u32>("OpFOrdLessThan", OF_A_B(a < b), {{-2, -1, Yes}, {1, 1, No}, {NAN, 1, No}});
    Expect<f32, u32>("OpFOrdGreaterThanEqual", OF_A_B(a <= b), {{-1, -2, No}, {1, 1, Yes}, {NAN, 1, No}});
    Expect<f32, u32>("OpFOrdEqual", OF_A_B(a == b), {{0.0f, -0.0f, Yes}, {1, 2, No}});
    Expect<f32, u32>("OpFUnordNotEqual", OF_A_B(a != b), {{0.0f, -0.0f, No}, {NAN, NAN, Yes}});
    Expect<i32, u32>("OpSLessThan", OF_A_B(a > b), {{1, -1, Yes}, {1, 1, No}});
    Expect<i32, u32>("OpSGreaterThanEqual", OF_A_B(a >= b), {{-1, 1, No}, {1, 1, Yes}});
    Expect<u32>("OpULessThan", OF_A_B(a < b), {{1, High, Yes}, {1, 1, No}});
    Expect<u32>("OpUGreaterThanEqual", OF_A_B(a >= b), {{1, High, No}, {1, 1, Yes}});
    Expect<u32>("OpIEqual", OF_A_B(a == b), {{0, High, No}, {1, 1, Yes}});
    Expect<u32>("OpINotEqual", OF_A_B(!(a != 0) || (a != 1 && b != 0)),
                {{0, 0, Yes}, {1, 1, No}, {2, 1, Yes}});
}

TEST_F(OperationsTest, ConversionsAreCorrect) {
    Expect<f32, i32>("OpConvertFToS", OF_A_B(Int(a)), {{-2.9f, 0, -2}, {1e20f, 0, 0x7FFFFFFF}, {NAN, 0, 0}});
    Expect<f32, u32>("OpConvertFToU", OF_A_B(Uint(a)), {{2.9f, 0, 2}, {-2, 0, 0}, {0x1p31f, 0, High}});
    Expect<i32, f32>("OpConvertSToF", OF_A_B(Float(a) + Float(a < b)), {{-5, 0, -4}, {5, 0, 5}});
    Expect<u32, f32>("OpConvertUToF", OF_A_B(Float(a)), {{High, 0, 0x1p31f}});
    Expect<f32, u32>("PackHalf2x16", OF_A_B(F32ToF16(a)), {{-1.5f, 0, 0xBE00}, {0x1p-24f, 0, 1}});
    Expect<u32, f32>("UnpackHalf2x16", OF_A_B(F16ToF32(a)), {{0x7777BE00, 0, -1.5f}});
}

}  // namespace
}  // namespace tokens
