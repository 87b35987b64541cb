#pragma once

#include "base/handle.h"

// Draws and dispatches whose arguments lie in a buffer.

namespace ddi {

using BRIVO::HandleRecord;

struct IndirectArgument {
    enum Type : u32 {
        Draw,
        DrawIndexed,
        Dispatch,
        VertexBufferView,
        IndexBufferView,
        Constants,
        ConstantBufferView,
        ShaderResourceView,
        UnorderedAccessView,
        DispatchRays,
        DispatchMesh,
    };
    u32 type;
    u32 slot = 0;        // of a vertex buffer, or the number of a root parameter
    u32 firstValue = 0;  // this and the count are only for constants
    u32 valueCount = 0;
};
static_assert(sizeof(IndirectArgument) == 16);

struct CommandSignatureDescription {
    u32 byteStride;
    u32 argumentCount;
    const IndirectArgument* arguments;
    const HandleRecord* rootSignature;  // or null
    u32 nodeMask;
};
static_assert(sizeof(CommandSignatureDescription) == 32);

}  // namespace ddi
