#pragma once

#include <span>

#include "base/bytes.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

struct Device;

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle);

// Creates a pipeline state from the stored one at the start of `blob` and the objects of the description.
// Compiles it if that one does not fit. Throws E_INVALIDARG if the blob is damaged, or if only one of the two
// is a compute pipeline.
void CreateStoredPipelineState(Device& device, const ddi::PipelineStateDescription& description,
                               std::span<const u8> blob, HandleRecord* handle, u64 runtimeHandle);

// Creates a pipeline state from the description of an older interface, which ends after `Bytes`.
template <std::size_t Bytes>
void CreateFromShortDescription(Device& device, const void* description, HandleRecord* handle,
                                u64 runtimeHandle) {
    const auto newest = base::LoadFirst<ddi::PipelineStateDescription>(Require(description), Bytes);
    CreatePipelineState(device, &newest, handle, runtimeHandle);
}
inline constexpr auto CreatePipelineState_v2 = CreateFromShortDescription<ddi::PipelineStateBytesWithoutMesh>;
inline constexpr auto CreatePipelineState_v3 =
    CreateFromShortDescription<ddi::PipelineStateBytesWithoutViews>;
// This form has no runtime handle for the pipeline state.
void CreatePipelineState_v4(Device& device, const void* description, HandleRecord* handle);
// This form takes the handle and a description without a library in one record.
void CreatePipelineState_v5(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);

}  // namespace BRIVO
