#pragma once

#include <random>
#include <string>
#include <vector>

#include "ddi/meta_commands.h"

namespace ml_test {

// Changes the creation structure of any operator at random, using its list of parameters.
class Mutator {
  public:
    explicit Mutator(const std::vector<ddi::MetaCommandParameterDesc>& parameters);

    // Sets up to three integers to small, huge or nearly right values. Sometimes it also changes all similar
    // fields that had the same value, so that the tensors still agree. Returns a text that lists the changes.
    std::string Mutate(std::vector<u8>& description, u32 seed) const;

  private:
    struct Field {
        std::string name;
        std::string kind;  // "Size" for "InputDesc.Size[2]"
        u32 offset;
    };
    std::vector<Field> fields_;
};

}  // namespace ml_test
