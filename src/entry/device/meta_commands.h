#pragma once

#include "core/video_forwarding.h"
#include "ddi/meta_commands.h"

// Entries with a VideoSlot call the video module themselves: whether it gets a call depends on the operator.

namespace BRIVO {

HRESULT EnumerateMetaCommands(Device& device, VideoSlot video, u32* count,
                              ddi::MetaCommandDescription* descriptions);
HRESULT EnumerateMetaCommandParameters(Device& device, VideoSlot video, ddi::Guid id,
                                       ddi::MetaCommandStage stage, u32* count,
                                       ddi::MetaCommandParameterDesc* descriptions);
std::size_t CalcPrivateMetaCommandSize(Device& device, VideoSlot video, ddi::Guid id, u32 nodeMask,
                                       const void* parameters, std::size_t size);
HRESULT CreateMetaCommand(Device& device, VideoSlot video, ddi::Guid id, u32 nodeMask, const void* parameters,
                          std::size_t size, HandleRecord* record, u64 runtimeHandle);
void DestroyMetaCommand(Device& device, HandleRecord* record);

// A complete entry. It gets no device, so it cannot report failures.
void GetMetaCommandRequiredParameterInfo(HandleRecord* handle, ddi::MetaCommandStage stage, u32 index,
                                         u64* size) noexcept;

}  // namespace BRIVO
