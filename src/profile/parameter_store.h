#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace BRIVO {

// The parameters for one application in the user's encrypted store. Finding the application means decrypting
// the names of all keys before its own, so that is done once for all parameters.
class DailParameters {
  public:
    // `discrete` selects the store for discrete or for integrated adapters.
    DailParameters(std::string_view application, bool discrete);

    // Empty if the store has no such parameter, or if it cannot be decrypted.
    std::string ReadDailParameter(std::string_view name) const;

  private:
    struct Parameter {
        std::string name;
        std::string sealedText;
    };

    std::vector<Parameter> parameters_;  // in the store's order
};

}  // namespace BRIVO
