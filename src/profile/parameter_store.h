#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace BRIVO {

// What the user's sealed store holds for one application. Finding the application means opening the name of
// every key before its own, so that is done once for all parameters.
class DailParameters {
  public:
    // `discrete` chooses between the stores of the two kinds of adapter.
    DailParameters(std::string_view application, bool discrete);

    // Empty when the store holds no such parameter or when anything about it does not open.
    std::string ReadDailParameter(std::string_view name) const;

  private:
    struct Parameter {
        std::string name;
        std::string sealedText;
    };

    std::vector<Parameter> parameters_;  // in the store's order
};

}  // namespace BRIVO
