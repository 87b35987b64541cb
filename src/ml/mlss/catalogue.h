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
    i32 MinHardwareLevel;  // the lowest product family that can run it
    MlssKernelCaps Caps;
};

// Returns the entry of a kernel, even if the GPU cannot run it.
const MlssKernelEntry& EntryOf(KernelId id);

// The kernels that a GPU can run and that the settings allow. Lookups never change it.
class MlssKernelCatalogue {
  public:
    // Does nothing if the catalogue already has entries.
    void BuildMlssKernelCatalogue(const MlssSettings& settings);

    const MlssKernelEntry* Find(KernelId id) const;
    std::span<const MlssKernelEntry* const> Entries() const { return entries_; }

    // Returns a display name for each kernel number of the group `type`, which is "convolution" or "gemm".
    // The name is empty if the catalogue does not have the kernel.
    std::vector<std::string_view> ListMlssKernelNames(std::string_view type) const;

    // Changes the settings so that catalogues built with them have only one kernel of the group `type`: the
    // one with this display name. With an unknown name, the kernel that was forced before stays forced.
    void SetMlssKernelByType(MlssSettings& settings, std::string_view type, std::string_view name) const;

  private:
    std::vector<const MlssKernelEntry*> entries_;
};

}  // namespace BRIVO::MLSS
