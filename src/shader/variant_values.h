#pragma once

#include <array>
#include <vector>

#include "ddi/shaders.h"
#include "siblings/compile_inputs.h"

namespace BRIVO {

// A value that a shader finds through its root arguments: {kind, rootOffset, location, storageOffset, value}.
using TrackedRootValue = siblings::OptionEntry;

// The values that one variant of a pipeline state is built for.
struct VariantValues {
    std::array<std::vector<TrackedRootValue>, 6> stages;  // by `ddi::ShaderKind`, up to compute

    const std::vector<TrackedRootValue>& Of(ddi::ShaderKind kind) const {
        return stages[static_cast<std::size_t>(kind)];
    }
};

}  // namespace BRIVO
