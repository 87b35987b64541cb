#pragma once

#include "base/handle.h"

namespace BRIVO {

struct Device;
class PipelineState;

// Writes the text from MakeShaderComment. `size` is the buffer's, in bytes. Without a buffer, or with one
// that is too small, `size` becomes what is needed, and the result is DXGI_ERROR_MORE_DATA.
HRESULT RetrieveShaderComment(Device& device, const PipelineState& pipeline, char16_t* buffer,
                              std::size_t* size);

}  // namespace BRIVO
