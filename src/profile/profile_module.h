#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "siblings/profile_module.h"

namespace BRIVO {

// The application-profile module, once it is accepted for the running application. It stays loaded until the
// process ends, because the shader code that it returns is used in place.
class ProfileModule {
  public:
    // Returns nothing if the installation does not trust the file, or if the module has no lists for
    // `application`.
    static std::optional<ProfileModule> LoadProfileModule(std::string_view path, std::string application);

    // Read a whole list, of settings or of shaders. Return nothing if the module fails before the list's end.
    std::optional<std::vector<siblings::ProfileParamEntry>> ReadProfileParams(
        siblings::ProfileList list) const;
    std::optional<std::vector<siblings::ProfileShaderEntry>> ReadProfileHashParams(
        siblings::ProfileList list) const;

  private:
    ProfileModule(siblings::ProfileModuleEntry* getParams, std::string application)
        : getParams_(getParams), application_(std::move(application)) {}

    template <class Entry>
    std::optional<std::vector<Entry>> Pull(siblings::ProfileList list, std::size_t expectedCount) const;

    siblings::ProfileModuleEntry* getParams_;
    std::string application_;
};

}  // namespace BRIVO
