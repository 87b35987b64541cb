#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/types.h"

namespace sim {

// The machine of one test: an empty drive C: and the built sibling modules where the driver looks for them.
// Tests can change more of it through platform/control.h; the destructor resets everything.
class Machine {
  public:
    Machine();
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    // The folder of the host that is drive C:.
    const std::filesystem::path& DriveC() const { return driveC_; }
    // The folder of the host with the sibling modules. A test may add other folders before it.
    static std::string ModuleFolder();
    // Removes one sibling module: the driver finds only the others from now on.
    void UninstallModule(std::string_view name) const;

  private:
    std::filesystem::path driveC_;
};

// Forces a sample count in the control panel, for all multisampled textures; 0 leaves the choice to the
// program. Like ChoosePasses, this makes game.exe the running program, resets its other settings, and applies
// to adapters that are opened afterwards.
void ForceSampleCount(u32 count);

// The post-processing passes that ChoosePasses turns on in the control panel.
struct ChosenPasses {
    bool antiAliases = false;  // only images with a single sample
    bool sharpens = false;
};
void ChoosePasses(ChosenPasses passes);

}  // namespace sim
