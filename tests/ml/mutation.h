#pragma once

#include <random>
#include <string>
#include <vector>

#include "ddi/meta_commands.h"

namespace ml_test {

// Spoils the creation structure of any operator, going by its list of parameters.
class Mutator {
  public:
    explicit Mutator(const std::vector<ddi::MetaCommandParameterDesc>& parameters);

    // Sets up to three integers to small, huge and nearly right values. Sometimes all that had the same value
    // in a field of that sort follow, so that the tensors still agree. Says what it did.
    std::string Mutate(std::vector<u8>& description, u32 seed) const;

  private:
    struct Field {
        std::string name;
        std::string sort;  // "Size" for "InputDesc.Size[2]"
        u32 offset;
    };
    std::vector<Field> fields_;
};

}  // namespace ml_test
