#pragma once

#include "core/video_forwarding.h"
#include "ddi/meta_commands.h"

// These entries see to the video module themselves: whether it hears of a call depends on the operator.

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

// A whole entry: it comes without a device, so nobody hears of its failures.
void GetMetaCommandRequiredParameterInfo(HandleRecord* handle, ddi::MetaCommandStage stage, u32 index,
                                         u64* size) noexcept;

}  // namespace BRIVO
