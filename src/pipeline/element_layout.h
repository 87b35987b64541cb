#pragma once

#include <span>
#include <vector>

#include "ddi/fixed_states.h"
#include "gpu/pipeline_blocks.h"

namespace BRIVO {

class ExtensionRequest;

// The object behind the handle of an input layout: where each input register of a vertex shader is read from.
struct ElementLayout {
    // Throws E_INVALIDARG if the GPU has too few registers or buffers for the elements.
    explicit ElementLayout(std::span<const ddi::InputElement> elements);

    CmdVertexElements vertexElementsCommand;  // by input register
    InstancingCommands instancingCommands;    // in the order of the elements
};

// The input elements in an application's request for a pipeline state. May be empty.
std::vector<ddi::InputElement> ReadExtensionElements(const ExtensionRequest& request);

}  // namespace BRIVO
