#pragma once

#include <span>

#include "pipeline/stored_pipeline.h"

// The serialized form of one stored pipeline state: a header, then sections at the offsets that it gives.
// Blobs are read back from files of the application, so they may be damaged.

namespace BRIVO {

inline constexpr std::size_t PipelineBlobHeaderBytes = 344;

// Returns the size. Writes nothing if `destination` is null.
u64 WritePipelineBlob(const StoredPipeline& pipeline, u8* destination);

// Reads the blob at the start of `bytes` into memory of its own. Throws E_INVALIDARG if it is incomplete, or
// cannot have been written by the driver.
StoredPipeline ReadPipelineBlob(std::span<const u8> bytes);

// Returns the program in a compute pipeline state's blob. Returns nothing for a graphics or an invalid blob.
std::optional<Program<siblings::CompiledCsProgram>> FindComputeProgramInBlob(std::span<const u8> bytes);

}  // namespace BRIVO
