#include "ml/mlss/settings.h"

namespace BRIVO::MLSS {

void SetMlssSetting(MlssSettings& settings, std::string_view name, u32 value) {
    constexpr std::pair<std::string_view, u32 MlssSettings::*> Named[] = {
        {"EnableMask", &MlssSettings::EnableMask},
        {"EnableGemmbasedConvolutionHashTable", &MlssSettings::EnableGemmbasedConvolutionHashTable},
        {"EnableGemmbased1x1Convolution", &MlssSettings::EnableGemmbased1x1Convolution},
        {"EnableGemmbasedConvolution", &MlssSettings::EnableGemmbasedConvolution},
        {"EnableWinogradConvolution", &MlssSettings::EnableWinogradConvolution},
        {"EnableWinogradFP16Weight", &MlssSettings::EnableWinogradFP16Weight},
        {"DisableKernelSelectionHeuristics", &MlssSettings::DisableKernelSelectionHeuristics},
        {"ForceConvolutionMetaCommandShader", &MlssSettings::ForceConvolutionMetaCommandShader},
        {"EnableParallelGEMM", &MlssSettings::EnableParallelGEMM},
    };
    for (const auto& [settingName, setting] : Named) {
        if (settingName == name) settings.*setting = value;
    }
}

}  // namespace BRIVO::MLSS
