#pragma once

#include "base/handle.h"

// What the runtime passes to create, reset and fill command lists, and to create their memory. Interfaces up
// to 30 have older forms: there a list is reset with an allocator, not with a pool.

namespace ddi {

using BRIVO::HandleRecord;

enum class CommandListType : u32 { Commands, Bundle };

// The engines that a list is made for. Lists for video engines belong to the video module.
struct CommandListEngines {
    static constexpr u32 Graphics = 1;
    static constexpr u32 Compute = 2;
    static constexpr u32 Copy = 4;
    static constexpr u32 Own = 0xF;  // all that are not for video
    static constexpr u32 VideoDecode = 16, VideoProcess = 32, VideoEncode = 64;
};

struct CreateCommandListArguments {
    CommandListType type;
    u32 engines;
    u64 identifier;
    u32 listFlags;  // which timestamps the list writes, see `TimingRecord`
    u32 nodeMask;
};
static_assert(sizeof(CreateCommandListArguments) == 24);

struct OlderCreateCommandListArguments {
    HandleRecord* commandList;
    u64 runtimeCommandList;
    const HandleRecord* allocator;
    CreateCommandListArguments list;
};

struct ResetCommandListArguments {
    const HandleRecord* pool;  // a `CommandPool`, which the runtime calls a command recorder
    u64 identifier;
    u32 listFlags;
};

struct OlderResetCommandListArguments {
    const HandleRecord* allocator;
    u64 reserved;
    u64 identifier;
    u32 listFlags;
};

struct OlderCreateCommandAllocatorArguments {
    HandleRecord* allocator;
    u32 flags[2];
};

struct ImmediateWrite {
    u64 address;
    u32 value;
};
static_assert(sizeof(ImmediateWrite) == 16);

enum class ImmediateWriteMode : u32 { Default, MarkerIn, MarkerOut };

struct BufferPlacement {
    const HandleRecord* resource;
    u64 offset;
};
static_assert(sizeof(BufferPlacement) == 16);

struct SamplePosition {  // in sixteenths of a pixel from its center
    i8 x;
    i8 y;
};

}  // namespace ddi
