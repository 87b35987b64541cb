#pragma once

#include <span>

#include "tokens/functions.h"
#include "tokens/resources.h"
#include "tokens/statements.h"

// A compute shader of the driver is a C++ function that reads like the shader it is:
//
//     constexpr StructuredBuffer<Uint2> Source{0};         // t0
//     constexpr RWStructuredBuffer<Uint2> Destination{0};  // u0
//     constexpr ConstantBuffer Parameters{0, 1};           // b0
//
//     void CopyElements() {
//         NumThreads(32, 1, 1);
//         const Uint i = DispatchThreadId().X();
//         If(i < Parameters.Get(0), [&] { Destination.Store(i, Source.Load(i)); });
//     }
//
// `CodeOf<CopyElements>()` is its token stream.

namespace tokens {

inline std::vector<u32> WriteShader(const Body& shader, ShaderModel model = ShaderModel::V5_0) {
    Writer writer(model);
    shader();
    return writer.Finish();
}

// Returns the token stream of `Shader`, written on the first call and kept as long as the driver is loaded.
template <void (*Shader)(), ShaderModel Model = ShaderModel::V5_0>
std::span<const u32> CodeOf() {
    static const std::vector<u32> code = WriteShader(Shader, Model);
    return code;
}

}  // namespace tokens
