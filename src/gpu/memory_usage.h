#pragma once

#include "base/types.h"

namespace BRIVO {

// What a piece of memory is used for, in the memory-layout module's codes. `CacheControl` asks the module how
// some of them are cached.
enum class MemoryUsage : u32 {
    Unspecified = 0,
    CommandBuffer = 1,
    ArgumentBuffer = 6,
    DebugBuffer = 21,  // also for values that flushes write and nothing reads
    RootArguments = 28,
    Compression = 29,
    DepthBuffer = 31,
    UncachedSurface = 32,
    SurfaceStates = 35,
    DynamicState = 36,
    GeneralState = 37,
    StatelessAccess = 40,
    IndirectObjects = 41,
    Instructions = 42,
    HierarchicalDepth = 43,
    ConstantBuffer = 48,
    Texture = 49,
    PerformanceCounters = 50,
    RenderTarget = 51,
    UnorderedAccess = 52,
    StencilBuffer = 54,
    MappedUnorderedAccess = 55,
    ReservedCompression = 65,  // these three: of reserved resources
    ReservedDepthBuffer = 66,
    ReservedHierarchicalDepth = 67,
    VertexBuffer = 73,
    IndexBuffer = 74,
    StreamOutput = 75,
    SharedRenderTarget = 79,
    Timestamps = 81,
    ContextSave = 82,
    UnorderedAccessResource = 241,  // in layouts; views of it have UnorderedAccess
};

}  // namespace BRIVO
