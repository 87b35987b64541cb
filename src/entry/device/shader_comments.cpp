#include "entry/device/shader_comments.h"

#include <cstring>

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/pipeline_state.h"
#include "pipeline/shader_comment.h"
#include "platform/path.h"

namespace BRIVO {

namespace {

HRESULT CopyShaderCommentOut(std::string_view text, char16_t* buffer, std::size_t& size) {
    const std::u16string wide = platform::Wide(text);
    const std::size_t needed = (wide.size() + 1) * sizeof(char16_t);
    if (buffer != nullptr && size >= needed) {
        std::memcpy(buffer, wide.c_str(), needed);
        return S_OK;
    }
    if (buffer != nullptr) std::memset(buffer, 0, size);
    size = needed;
    return DXGI_ERROR_MORE_DATA;
}

}  // namespace

HRESULT RetrieveShaderComment(Device& device, const PipelineState& pipeline, char16_t* buffer,
                              std::size_t* size) {
    IsaDisassembler& disassembler = device.adapter.disassembler;
    disassembler.LoadIsaDisassembler();
    const std::string text = MakeShaderComment(disassembler, pipeline);
    return CopyShaderCommentOut(text, buffer, *Require(size));
}

}  // namespace BRIVO
