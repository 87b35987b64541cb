#pragma once

#include <span>

#include "pipeline/stored_pipeline.h"

// The bytes of one stored pipeline state: a header, then sections at the offsets that it gives. They come
// back out of files of the application.

namespace BRIVO {

inline constexpr std::size_t PipelineBlobHeaderBytes = 344;

// Returns the size. With a null `destination` that is all it does.
u64 WritePipelineBlob(const StoredPipeline& pipeline, u8* destination);

// The blob that `bytes` begin with, in memory of its own. Throws E_INVALIDARG when it is not whole, or cannot
// be one that the driver wrote.
StoredPipeline ReadPipelineBlob(std::span<const u8> bytes);

// Its program, if it is a sound blob of a compute pipeline state.
std::optional<Program<siblings::CompiledCsProgram>> FindComputeProgramInBlob(std::span<const u8> bytes);

}  // namespace BRIVO
