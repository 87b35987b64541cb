#pragma once

#include <span>

#include "ddi/root_signature.h"

// The shaders that turn argument records into GPU commands, one thread for each record. A thread copies the
// signature's template into its slot and patches it. Dispatches, and draws that change root arguments, also
// get a patched copy of the list's root arguments.

namespace BRIVO {

inline constexpr u32 PatchThreadsOfGroup = 16;

std::span<const u32> DispatchPatchShader();
std::span<const u32> DrawPatchShader();

// The root signature of both shaders. `PatchParameter` has the numbers of its parameters.
const ddi::RootSignatureDescription& PatchShaderBindings();

}  // namespace BRIVO
