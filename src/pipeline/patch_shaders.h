#pragma once

#include <span>

#include "ddi/root_signature.h"

// The shaders that turn argument records into GPU commands, one thread for each record. A thread copies the
// signature's template into its slot and patches it; where the command changes root arguments, it gets a copy
// of the list's and patches that too.

namespace BRIVO {

inline constexpr u32 PatchThreadsOfGroup = 16;

std::span<const u32> DispatchPatchShader();
std::span<const u32> DrawPatchShader();

// By `PatchParameter`.
const ddi::RootSignatureDescription& PatchShaderBindings();

}  // namespace BRIVO
