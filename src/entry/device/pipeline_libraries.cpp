#include "entry/device/pipeline_libraries.h"

#include <cstdlib>

#include "ddi/object_types.h"
#include "entry/device/pipeline_states.h"
#include "pipeline/pipeline_blob.h"
#include "pipeline/pipeline_library.h"
#include "pipeline/pipeline_state.h"

namespace BRIVO {

namespace {

void RequirePipelineStateType(u32 handleType) {
    if (handleType != ddi::HandleType::PipelineState) throw Exception(E_INVALIDARG);
}

}  // namespace

void CreatePipelineLibrary(Device&, const ddi::CreatePipelineLibraryArguments* arguments,
                           HandleRecord* handle) {
    *Require(handle) = {};
    std::span<const u8> serialized;
    if (Require(arguments)->size != 0)
        serialized = {static_cast<const u8*>(Require(arguments->serialized)), arguments->size};
    CreateThroughRecord<PipelineLibrary>(handle, serialized);
}

void AddPipelineStateToLibrary(Device&, PipelineLibrary& library, const HandleRecord* pipeline, u32 index) {
    library.Add(index, pipeline);
}

u64 CalcSerializedLibrarySize(Device&, VideoSlot video, HandleRecord* library) {
    const u64 size = ObjectFromHandle<PipelineLibrary>(library).SerializedSize();
    return size + video.Ask<u64>(library);
}

void SerializeLibrary(Device&, VideoSlot video, HandleRecord* library, void* destination) {
    void* end = ObjectFromHandle<PipelineLibrary>(library).Serialize(static_cast<u8*>(Require(destination)));
    video.Ask<HRESULT>(library, end);
}

void GetPipelineStateCachedBlob(Device&, u32, const PipelineState& pipeline, std::size_t* size, void** blob) {
    *Require(size) = 0;
    *Require(blob) = nullptr;
    const StoredPipeline stored = StoredPipeline::Of(pipeline);
    *blob = std::malloc(WritePipelineBlob(stored, nullptr));
    if (*blob == nullptr) throw Exception(E_OUTOFMEMORY);
    *size = WritePipelineBlob(stored, static_cast<u8*>(*blob));
}

void FreePipelineStateCachedBlob(Device&, u64, void* blob) {
    std::free(blob);
}

std::size_t CalcPrivateCachedPipelineStateSize(Device&, u32 handleType, const void*, const void* blob) {
    RequirePipelineStateType(handleType);
    Require(blob);
    return sizeof(HandleRecord);
}

void CreatePipelineStateFromCachedBlob(Device& device, u32 handleType,
                                       const ddi::OlderCreatePipelineStateArguments* arguments,
                                       const void* blob, HandleRecord* handle) {
    // This interface does not pass the length of the blob: only the runtime can know that it is complete.
    constexpr std::size_t UnknownLength = std::numeric_limits<i32>::max();
    *Require(handle) = {};
    RequirePipelineStateType(handleType);
    const auto description = base::LoadFirst<ddi::PipelineStateDescription>(
        &Require(arguments)->description, ddi::PipelineStateBytesWithoutLibrary);
    CreateStoredPipelineState(device, description, {static_cast<const u8*>(Require(blob)), UnknownLength},
                              handle, 0);
}

}  // namespace BRIVO
