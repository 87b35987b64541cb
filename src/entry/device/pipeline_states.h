#pragma once

#include <span>

#include "base/bytes.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

struct Device;

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle);

// From the blob that `blob` begins with and the objects of the description; compiled where the blob cannot
// serve. A damaged blob, or one of another pipeline, is E_INVALIDARG.
void CreateStoredPipelineState(Device& device, const ddi::PipelineStateDescription& description,
                               std::span<const u8> blob, HandleRecord* handle, u64 runtimeHandle);

// The descriptions of older interfaces end after `Bytes`.
template <std::size_t Bytes>
void CreateFromShortDescription(Device& device, const void* description, HandleRecord* handle,
                                u64 runtimeHandle) {
    const auto newest = base::LoadFirst<ddi::PipelineStateDescription>(Require(description), Bytes);
    CreatePipelineState(device, &newest, handle, runtimeHandle);
}
inline constexpr auto CreatePipelineState_v2 = CreateFromShortDescription<ddi::PipelineStateBytesWithoutMesh>;
inline constexpr auto CreatePipelineState_v3 =
    CreateFromShortDescription<ddi::PipelineStateBytesWithoutViews>;
// Without the runtime's handle of the pipeline state.
void CreatePipelineState_v4(Device& device, const void* description, HandleRecord* handle);
// The handle stands before the description, which knows no libraries.
void CreatePipelineState_v5(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);

}  // namespace BRIVO
