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

// Creation structures have no padding, so an activation in one may lie at any multiple of 4 bytes.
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

// Keeps both parameters as the application gave them, even those that the function does not take.
inline Activation ActivationOf(const MetaCommandOptionalActivation& activation) {
    if (!activation.IsPresent()) return {};
    return {activation.Code(), activation.First, activation.Second};
}
// Returns 0 for the parameters that the function does not take.
Activation DecodeOptionalActivation(const MetaCommandOptionalActivation& activation);

// Whether the function needs a whole row of elements. Kernels support no such function: they apply functions
// to single elements as they write them.
bool NeedsWholeRow(ActivationFunction function);
bool IsActivationSupported(const MetaCommandOptionalActivation& activation);

// The macro that selects the function in a kernel's text.
std::string_view ActivationFunctionName(ActivationFunction function);
// The number by which the Winograd kernels select the function at run time; 0 if it has none.
u32 MapActivationToKernelCode(ActivationFunction function);

// Defines the options that kernels/activation.clh reads, or none if there is no activation.
void DefineActivation(BuildOptions& options, const Activation& activation);

}  // namespace BRIVO
