#include "tests/ml/mlss/selecting.h"

namespace ml_test {

Selecting::Selecting(const MlHardware* gpu, const std::vector<Setting>& changes)
    : settings(CreateMlssSettings(gpu)) {
    for (const auto& [name, value] : changes) SetMlssSetting(settings, name, value);
    registry.BuildMlssSelectors(settings);
}

MlssShaderHandle Selecting::Select(const Operator& description) const {
    if (const auto* gemm = std::get_if<GemmCreateDesc>(&description))
        return registry.SelectGemmShader(settings, *gemm);
    return registry.SelectConvolutionShader(settings, std::get<ConvolutionCreateDesc>(description));
}

u32 Selecting::KernelFor(const Operator& description) const {
    const MlssShaderHandle shader = Select(description);
    return shader != nullptr ? static_cast<u32>(shader->Entry().Id) : 0;
}

Operator WithGapsInInput(const Layer& layer, u64 gap) {
    return Changed(layer, [&](auto& c) { c.InputDesc = Packed(layer.input, layer.type, layer.layout, gap); });
}

}  // namespace ml_test
