#include "ml/activation.h"

#include <algorithm>

#include "ml/build_options.h"

namespace BRIVO {

namespace {

struct FunctionRow {
    ActivationFunction function;
    std::string_view name;
    u32 parameterCount;
    u32 kernelCode;
};

using enum ActivationFunction;

constexpr FunctionRow Functions[] = {
    {Elu, "ACTIVATION_FUNCTION_ELU", 1, 11},
    {HardSigmoid, "ACTIVATION_FUNCTION_HARD_SIGMOID", 2, 6},
    {LeakyRelu, "ACTIVATION_FUNCTION_LEAKY_RELU", 1, 0},
    {Linear, "ACTIVATION_FUNCTION_LINEAR", 2, 4},
    {ParameterizedRelu, "ACTIVATION_FUNCTION_PARAMETERIZED_RELU", 1, 2},
    {ParametricSoftplus, "ACTIVATION_FUNCTION_PARAMETRIC_SOFTPLUS", 2, 0},
    {Relu, "ACTIVATION_FUNCTION_RELU", 0, 1},
    {ScaledElu, "ACTIVATION_FUNCTION_SCALED_ELU", 2, 0},
    {ScaledTanh, "ACTIVATION_FUNCTION_SCALED_TANH", 2, 7},
    {Sigmoid, "ACTIVATION_FUNCTION_LOGISTIC", 0, 5},
    {Softplus, "ACTIVATION_FUNCTION_SOFTPLUS", 1, 0},
    {Softsign, "ACTIVATION_FUNCTION_SOFTSIGN", 0, 10},
    {Tanh, "ACTIVATION_FUNCTION_HYPERBOLIC_TAN", 0, 0},
    {ThresholdedRelu, "ACTIVATION_FUNCTION_THRESHOLDED_RELU", 1, 0},
};
constexpr FunctionRow AnyOther{None, "ACTIVATION_FUNCTION_NONE", 0, 0};

const FunctionRow& RowOf(ActivationFunction function) {
    const FunctionRow* row = std::ranges::find(Functions, function, &FunctionRow::function);
    return row != std::end(Functions) ? *row : AnyOther;
}

}  // namespace

Activation DecodeOptionalActivation(const MetaCommandOptionalActivation& activation) {
    Activation decoded = ActivationOf(activation);
    const u32 parameterCount = RowOf(decoded.function).parameterCount;
    if (parameterCount < 1) decoded.first = 0;
    if (parameterCount < 2) decoded.second = 0;
    return decoded;
}

bool NeedsWholeRow(ActivationFunction function) {
    return function == Hardmax || function == LogSoftmax || function == Softmax;
}

bool IsActivationSupported(const MetaCommandOptionalActivation& activation) {
    const auto [function, steepness, unused] = ActivationOf(activation);
    return !NeedsWholeRow(function) && !(function == Softplus && steepness < 1);
}

std::string_view ActivationFunctionName(ActivationFunction function) {
    return RowOf(function).name;
}

u32 MapActivationToKernelCode(ActivationFunction function) {
    return RowOf(function).kernelCode;
}

void DefineActivation(BuildOptions& options, const Activation& activation) {
    if (activation.function == None) return;
    options.Define(ActivationFunctionName(activation.function))
        .Define("NL_M", activation.first)
        .Define("NL_N", activation.second);
}

}  // namespace BRIVO
