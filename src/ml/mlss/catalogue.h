#pragma once

#include <vector>

#include "ml/mlss/requirement.h"
#include "ml/mlss/settings.h"
#include "shader/kernel_code.h"

namespace BRIVO::MLSS {

// Entries are constants: a shader may outlive the catalogue that it was selected from.
struct MlssKernelEntry {
    KernelId Id;
    const KernelCode& (*Source)();  // the text, with its size and its hash
    std::string_view EntryName;     // of the function in the text
    std::string_view DisplayName;
    i32 MinHardwareLevel;  // a render core family
    MlssKernelCaps Caps;
};

// Whatever the GPU.
const MlssKernelEntry& EntryOf(KernelId id);

// The kernels that one GPU can run and that the settings leave. Looking never changes it.
class MlssKernelCatalogue {
  public:
    // Does nothing when it has entries already.
    void BuildMlssKernelCatalogue(const MlssSettings& settings);

    const MlssKernelEntry* Find(KernelId id) const;
    std::span<const MlssKernelEntry* const> Entries() const { return entries_; }

    // `type` is "convolution" or "gemm". There is a display name for each number of that group, and an empty
    // one where the catalogue has no such kernel.
    std::vector<std::string_view> ListMlssKernelNames(std::string_view type) const;

    // The kernel with that display name is the only one of its group in catalogues that are built with these
    // settings from now on. A name that no entry has forces nothing.
    void SetMlssKernelByType(MlssSettings& settings, std::string_view type, std::string_view name) const;

  private:
    std::vector<const MlssKernelEntry*> entries_;
};

}  // namespace BRIVO::MLSS
