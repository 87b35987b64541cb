#pragma once

#include <variant>

#include "ml/mlss/registry.h"
#include "tests/ml/convolutions.h"

namespace ml_test {

using namespace BRIVO::MLSS;

// A modern and an early GPU of a platform for which the tuning tables have layers.
inline constexpr MlHardware ModernGpu{.platformCode = 33, .productFamily = 15, .tensorAlignment = 64};
inline constexpr MlHardware EarlyGpu{.platformCode = 33, .productFamily = 12, .tensorAlignment = 64};

inline constexpr Index LargeImage{1, 64, 56, 56};
inline constexpr auto Changing = TensorFlags::None, StaticData = TensorFlags::Static,
                      ManagedData = TensorFlags::Managed;

struct Operator : std::variant<ConvolutionCreateDesc, GemmCreateDesc> {
    using variant::variant;
    Operator(const Layer& layer) : variant(DescribeLayer(layer)) {}
};

struct Setting {
    const char* name;
    u32 value;
};
inline constexpr Setting AnyShapeAsProduct{"EnableGemmbasedConvolutionHashTable", 0};
inline constexpr Setting NoHeuristics{"DisableKernelSelectionHeuristics", 1};
inline constexpr Setting ManyDispatches{"EnableParallelGEMM", 1};

// A registry whose selectors are built, and its settings.
struct Selecting {
    explicit Selecting(const MlHardware* gpu = &ModernGpu, const std::vector<Setting>& changes = {});

    MlssShaderHandle Select(const Operator& description) const;
    u32 KernelFor(const Operator& description) const;  // 0 for none

    MlssSettings settings;
    MlssSelectorRegistry registry;
};

template <class Change>
Operator Changed(const Layer& layer, Change change) {
    ConvolutionCreateDesc convolution = DescribeLayer(layer);
    change(convolution);
    return convolution;
}
template <class Change>
Operator Changed(GemmCreateDesc gemm, Change change) {
    change(gemm);
    return gemm;
}

// Adds gaps to the input alone; see Packed.
Operator WithGapsInInput(const Layer& layer, u64 gap = 1);

}  // namespace ml_test
