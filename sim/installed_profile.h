#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto.h"
#include "siblings/profile_module.h"
#include "sim/machine.h"

namespace sim {

// What the stand-in profile module has for the running application, and the results that it returns.
struct ModuleProfile {
    std::vector<siblings::ProfileParamEntry> settings, extendedSettings, profileFlags;
    std::vector<siblings::ProfileShaderEntry> simdWidths, replacements;

    std::function<i32(u32& mode)> availability = [](u32& mode) {
        const bool agreed = mode == siblings::ProfileModuleRequest::ListMode;
        mode = siblings::ProfileModuleRequest::ListMode;
        return agreed ? 0 : siblings::RetryInOtherMode;
    };
    // Returns the status of a request for a list. `count` is the number of entries that the module has
    // written.
    std::function<i32(siblings::ProfileList, i32 count)> listStatus = [](auto, i32 count) { return count; };

    int availabilityRequests = 0;
    std::string application;  // as the driver named it last
};

// Installs the profile module for one program on the current Machine, and makes that program the running one.
// Tests can then break single parts of the installation through platform/control.h.
class InstalledProfile {
  public:
    static constexpr char ModulePath[] = "C:\\Program Files\\Orvex\\dynail12.dll";
    static constexpr char Signer[] = "XX, Orvex Corporation, Orvex Drivers";
    static constexpr platform::SealKey StoreKey = {1, 2, 3, 4, 5, 6, 7, 8};

    explicit InstalledProfile(std::string_view program);
    InstalledProfile(const InstalledProfile&) = delete;
    InstalledProfile& operator=(const InstalledProfile&) = delete;

    ModuleProfile profile;
    // The module's file on the host.
    std::filesystem::path moduleFile;
};

// Writes a new key for the program, with the module's status and path, into the user's sealed store.
void StoreModulePath(const platform::SealKey& key, std::string_view program, std::string_view status,
                     std::string_view path, bool discrete = false);

// The registry key in which the module finds the address of its ModuleProfile.
inline constexpr char ModuleProfileKey[] = "SOFTWARE\\ORVEX\\StandInProfile";

}  // namespace sim
