#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/types.h"

namespace sim {

// The machine of one test: an empty drive C: and the built sibling modules where the driver looks for them.
// platform/control.h changes it further; everything is as before when it goes.
class Machine {
  public:
    Machine();
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

    // The folder of the host that is drive C:.
    const std::filesystem::path& DriveC() const { return driveC_; }
    // The folder of the host with the sibling modules. A test may put other ones first.
    static std::string ModuleFolder();
    // From now on all sibling modules are found but this one.
    void UninstallModule(std::string_view name) const;

  private:
    std::filesystem::path driveC_;
};

// Chooses in the control panel how many samples the running program gets where it wants several; 0: as it
// likes. It counts for adapters that open afterwards.
void ForceSampleCount(u32 count);

// Likewise the post-processing passes.
struct ChosenPasses {
    bool antiAliases = false;  // of images with a single sample
    bool sharpens = false;
};
void ChoosePasses(ChosenPasses passes);

}  // namespace sim
