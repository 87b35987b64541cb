#pragma once

#include <string_view>

#include "base/types.h"

namespace BRIVO {

class BuildOptions;

enum class ActivationFunction : u32 {
    Elu,
    Hardmax,
    HardSigmoid,
    Identity,
    LeakyRelu,
    Linear,
    LogSoftmax,
    ParameterizedRelu,
    ParametricSoftplus,
    Relu,
    ScaledElu,
    ScaledTanh,
    Sigmoid,
    Softmax,
    Softplus,
    Softsign,
    Tanh,
    ThresholdedRelu,
    None,
};

// Creation structures have no gaps, so these stand on any multiple of 4 bytes.
#pragma pack(push, 4)
struct MetaCommandActivation {
    u64 Function;
    f32 First;
    f32 Second;

    ActivationFunction Code() const { return static_cast<ActivationFunction>(Function); }
};
struct MetaCommandOptionalActivation : MetaCommandActivation {
    u64 IsNull;

    bool IsPresent() const { return IsNull == 0; }
};
#pragma pack(pop)
static_assert(sizeof(MetaCommandActivation) == 16 && sizeof(MetaCommandOptionalActivation) == 24);

// An activation as kernels take it. The default is none.
struct Activation {
    ActivationFunction function = ActivationFunction::None;
    f32 first = 1;
    f32 second = 0;
    bool operator==(const Activation&) const = default;
};

// With both parameters as the application gave them.
inline Activation ActivationOf(const MetaCommandOptionalActivation& activation) {
    if (!activation.IsPresent()) return {};
    return {activation.Code(), activation.First, activation.Second};
}
// With 0 for the parameters that the function does not take.
Activation DecodeOptionalActivation(const MetaCommandOptionalActivation& activation);

// Kernels apply an activation to each element as they write it, which rules out those that need a whole row.
bool NeedsWholeRow(ActivationFunction function);
bool IsActivationSupported(const MetaCommandOptionalActivation& activation);

// The macro that selects the function in a kernel's text.
std::string_view ActivationFunctionName(ActivationFunction function);
// The function's number in the kernels that select it at run time; 0 when they do not have it.
u32 MapActivationToKernelCode(ActivationFunction function);

// The options that kernels/activation.clh reads; none without an activation.
void DefineActivation(BuildOptions& options, const Activation& activation);

}  // namespace BRIVO
