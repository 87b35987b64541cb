#pragma once

#include <functional>

#include "siblings/compiled_programs.h"
#include "sim/modules/shader_traits.h"

// The stand-in's programs for the stages of graphics pipelines. Each does the least that its traits allow.

namespace sim {

// The traits in the code of a shader, which may be null.
ShaderTraits TraitsOf(const void* code);

struct StageJob {
    ShaderTraits traits;
    u64 codeHash;
    bool hasViews;
    // Both make memory that lives as long as the program.
    std::function<siblings::Kernel(u32 width)> makeKernel;
    std::function<const u8*(const void* data, std::size_t size)> keep;
};

void Encode(siblings::CompiledVsProgram& program, const StageJob& job);
void Encode(siblings::CompiledHsProgram& program, const StageJob& job);
void Encode(siblings::CompiledDsProgram& program, const StageJob& job);
void Encode(siblings::CompiledGsProgram& program, const StageJob& job);
void Encode(siblings::CompiledPsProgram& program, const StageJob& job);
void Encode(siblings::CompiledAsProgram& program, const StageJob& job);
void Encode(siblings::CompiledMsProgram& program, const StageJob& job);

}  // namespace sim
