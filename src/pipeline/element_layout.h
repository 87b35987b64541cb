#pragma once

#include <span>
#include <vector>

#include "ddi/fixed_states.h"
#include "gpu/pipeline_blocks.h"

namespace BRIVO {

class ExtensionRequest;

// The object behind the handle of an input layout: where each input register of a vertex shader is read from.
struct ElementLayout {
    // Throws E_INVALIDARG for elements that the GPU has no room for.
    explicit ElementLayout(std::span<const ddi::InputElement> elements);

    CmdVertexElements vertexElementsCommand;  // by input register
    InstancingCommands instancingCommands;    // in the order of the elements
};

// The elements that an application names in a request for a pipeline state; maybe none.
std::vector<ddi::InputElement> ReadExtensionElements(const ExtensionRequest& request);

}  // namespace BRIVO
