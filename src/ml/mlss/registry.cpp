#include "ml/mlss/registry.h"

#include <limits>

#include "ml/convolution/tuning_tables.h"
#include "ml/mlss/convolution_shaders.h"
#include "ml/mlss/gemm_shaders.h"
#include "ml/mlss/selectable.h"

namespace BRIVO::MLSS {

namespace {

// The most that a helper may write: offsets and sizes are 32-bit words.
constexpr u64 MaxHelperBytes = std::numeric_limits<u32>::max();

bool IsPaddedInputTooLarge(const MlssConvolutionDesc& convolution) {
    const u64 maxElements = MaxHelperBytes / TensorDataTypeSize(convolution.InputDesc.DataType);
    return convolution.PaddingNeeded && PaddedInputElements(convolution.Shape) > maxElements;
}

MlssShaderHandle UnlessTooLarge(MlssShaderHandle shader) {
    for (const u32 input : {Operand::Input, Operand::Filter}) {
        const ShaderImpl* helper = shader->GetHelperShader(input);
        if (helper != nullptr && helper->GetOutputSizeInBytes() > MaxHelperBytes) return nullptr;
    }
    return shader;
}

bool IsGemmWorthwhile(const MlssSettings& settings, const MlssConvolutionDesc& convolution) {
    if (!convolution.GemmCompatible || settings.EnableGemmbasedConvolution != 1) return false;
    if (convolution.FilterDesc.Flags != TensorFlags::None) return convolution.Pointwise;
    const MlHardware hardware = settings.HardwareOrNone();
    const TunedPlatform platform{hardware.platformCode, hardware.coreFamily, hardware.tier};
    return settings.EnableGemmbasedConvolutionHashTable != 1 ||
           IsTunedForGemmBased(GemmBasedTuningKey(convolution.Shape, platform));
}

MlssShaderHandle CreateConvolutionShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                                         const MlssSettings& settings) {
    if (kernel == KernelId::Direct) return CreateDirectShader(convolution, settings);
    if (kernel == KernelId::Winograd6x3) return CreateWinogradShader(kernel, convolution, settings);
    return CreateGemmLikeShader(convolution, settings);
}

}  // namespace

void MlssSelectorRegistry::BuildMlssSelectors(const MlssSettings& settings) {
    catalogue_.BuildMlssKernelCatalogue(settings);
    for (const Selector& selector : AllSelectors()) {
        const MlssKernelEntry* entry = catalogue_.Find(selector.kernel);
        if (entry != nullptr && selector.IsRegistered(settings)) selectors_.push_back({&selector, entry});
    }
}

const MlssKernelEntry* MlssSelectorRegistry::FirstAccepting(SelectorList list,
                                                            const SelectionCase& each) const {
    for (const auto& [selector, entry] : selectors_) {
        if (selector->list == list && selector->IsSupported(entry->Caps, each)) return entry;
    }
    return nullptr;
}

MlssShaderHandle MlssSelectorRegistry::SelectGemmBasedShader(const MlssSettings& settings,
                                                             const MlssConvolutionDesc& convolution) const {
    if (!IsGemmWorthwhile(settings, convolution)) return nullptr;
    const MlssGemmDesc gemm = MakeImplicitGemmDesc(convolution);
    const MlssKernelEntry* entry = FirstAccepting(
        SelectorList::GemmBased, {MlssQueryShape::Of(convolution), DeriveGemmRequirement(gemm), settings});
    return entry != nullptr ? UnlessTooLarge(CreateGemmBasedShader(*entry, gemm, convolution)) : nullptr;
}

MlssShaderHandle MlssSelectorRegistry::SelectConvolutionShader(const MlssSettings& settings,
                                                               const ConvolutionCreateDesc& desc) const {
    if (!IsConvolutionDescSelectable(desc)) return nullptr;
    const MlssConvolutionDesc convolution = NormalizeConvolutionDesc(desc);
    if (IsPaddedInputTooLarge(convolution)) return nullptr;
    if (MlssShaderHandle product = SelectGemmBasedShader(settings, convolution)) return product;

    SelectionCase each{MlssQueryShape::Of(convolution), DeriveConvolutionRequirement(convolution), settings};
    each.shape.description = &convolution;
    const MlssKernelEntry* entry = FirstAccepting(SelectorList::Convolution, each);
    return entry != nullptr ? UnlessTooLarge(CreateConvolutionShader(entry->Id, convolution, settings))
                            : nullptr;
}

MlssShaderHandle MlssSelectorRegistry::SelectGemmShader(const MlssSettings& settings,
                                                        const GemmCreateDesc& desc) const {
    if (!IsGemmDescSelectable(desc)) return nullptr;
    const MlssGemmDesc gemm = NormalizeGemmDesc(desc);
    if (!CanKernelsRead(gemm)) return nullptr;
    const MlssKernelEntry* entry =
        FirstAccepting(SelectorList::Gemm, {MlssQueryShape::Of(gemm), DeriveGemmRequirement(gemm), settings});
    return entry != nullptr ? CreateGemmShader(*entry, gemm) : nullptr;
}

}  // namespace BRIVO::MLSS
