#pragma once

#include <span>
#include <vector>

#include "ddi/root_signature.h"
#include "siblings/compiler.h"
#include "sim/shader/token_kernel.h"

// What the stand-in does for shaders that really run: it keeps their tokens, and notes where the root
// signature has put their registers.

namespace sim {

using RegisterRanges = std::vector<shader::RegisterRange>;

// `argument` is the offset of the parameter's argument in the constants.
void AddRanges(RegisterRanges& ranges, const ddi::RootParameter& parameter, u32 argument);
// Adds the flags of the parameter's ranges, or of its root view.
void AddFlags(std::vector<u32>& flags, const ddi::RootParameter& parameter);

// Returns the four buffers of an internal kernel as constants, which are to begin at `start`. The kernel
// finds t0 to t3 there, whatever the root signature says.
std::vector<u8> BuildIn(const siblings::InternalKernelPatches& patches, u32 start, RegisterRanges& ranges);

// The tokens of a compute shader; none for code that is only a few made-up words.
std::span<const u32> TokensOf(const void* code);

// Replaces what follows the mark in a kernel's code.
void PutTokenKernel(std::vector<u8>& code, std::span<const u32> tokens, const RegisterRanges& ranges);

// Makes the program's descriptor ask for the group-shared memory and the barriers that the shader uses.
void AskForSharing(siblings::CompiledCsProgram& program, std::span<const u32> tokens);

}  // namespace sim
