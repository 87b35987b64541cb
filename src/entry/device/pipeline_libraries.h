#pragma once

#include "core/video_forwarding.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

class PipelineLibrary;
class PipelineState;

void CreatePipelineLibrary(Device& device, const ddi::CreatePipelineLibraryArguments* arguments,
                           HandleRecord* handle);
void AddPipelineStateToLibrary(Device& device, PipelineLibrary& library, const HandleRecord* pipeline,
                               u32 index);
// These two call the video module themselves: a serialized library holds the module's data after the
// driver's.
u64 CalcSerializedLibrarySize(Device& device, VideoSlot video, HandleRecord* library);
void SerializeLibrary(Device& device, VideoSlot video, HandleRecord* library, void* destination);

// Interface 2 has no libraries: it stores each pipeline state as a blob of its own.
void GetPipelineStateCachedBlob(Device& device, u32, const PipelineState& pipeline, std::size_t* size,
                                void** blob);
void FreePipelineStateCachedBlob(Device& device, u64, void* blob);
std::size_t CalcPrivateCachedPipelineStateSize(Device& device, u32 handleType, const void* description,
                                               const void* blob);
void CreatePipelineStateFromCachedBlob(Device& device, u32 handleType,
                                       const ddi::OlderCreatePipelineStateArguments* arguments,
                                       const void* blob, HandleRecord* handle);

}  // namespace BRIVO
