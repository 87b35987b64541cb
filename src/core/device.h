#pragma once

#include "core/allocation_map.h"
#include "core/border_color_pool.h"
#include "core/debug_buffer_allocator.h"
#include "core/kernel_binary_cache.h"
#include "core/layout_binding.h"
#include "core/performance.h"
#include "core/program_memory.h"
#include "core/scratch_memory.h"
#include "core/shader_tracking.h"
#include "core/tool_buffers.h"
#include "core/tool_notices.h"
#include "core/video_device.h"
#include "gpu/pool.h"
#include "gpu/task_ring.h"
#include "gpu/translation_table.h"
#include "passes/pass_switches.h"
#include "passes/passes.h"
#include "shader/system_routine.h"

namespace BRIVO {

struct Adapter;
struct DeviceCompilers;
class DiskProgramCache;
class ProgramCache;
class QueryResolveKernelSet;

// What all objects of one device share. Built in the order of the members and torn down in reverse.
// `CreateDevice` does the last steps, which need a valid handle.
struct Device {
    Device(Adapter& adapter, const ddi::CreateDeviceArguments& arguments,
           const PerformanceCalls& performanceCalls);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    Adapter& adapter;
    const HardwareSwitches& switches;  // the adapter's
    HandleRecord* const handle;
    const u64 runtimeHandle;
    const ddi::DdiVersion version;
    // Whether the application uses an interface below 60, or D3D9On12. If so, pipeline states have no
    // variants for root arguments, and the driver never looks up memory by its GPU address.
    const bool isLegacy;
    const bool hasD3D9On12;  // as of the device's creation: it may be loaded after the adapter is opened
    const ddi::KernelCallbacks* const kernel;
    const ddi::CoreLayerCallbacks* const coreLayer;
    // The video module's device-core table: the device's own entries pass calls on through it. Slots of
    // absent entries are null.
    const std::atomic<void*>* const videoTable;

    const RuntimeMemory memory;
    const LayoutBinding binding;

    ProgramMemory programs;     // compiled programs
    GpuPool kernels;            // built-in kernels, system routine, kernels of the instrumentation tool
    ScratchMemory scratch;      // for what programs cannot keep in registers
    ProgramMemory programData;  // read-only data that programs bring along
    GpuPool workBuffers;        // work memory for the programs of pipeline states
    GpuPool debugBuffers;       // of the instrumentation tool and of the ray-tracing library
    GpuPool postSyncPool;
    const GpuPool::Owned postSyncBuffer;  // for writes and reads whose values do not matter

    KernelBinaryCache kernelBinaries{kernels};
    KRTDebugBufferAllocator rayTracingDebugBuffers{debugBuffers};
    ToolBuffers toolBuffers{debugBuffers}, toolKernels{kernels};  // buffers of the instrumentation tool

    const SystemRoutine systemRoutine;
    BorderColorPool borderColors;
    PerformanceInterface performance;
    const std::unique_ptr<DiskProgramCache> diskCache;
    const std::unique_ptr<ProgramCache> programCache;  // SetDeviceOptionData adds the runtime's own cache
    const std::unique_ptr<DeviceCompilers> compilers;
    ShaderTracking shaderTracking;
    DeviceTaskRing tasks;

    std::shared_ptr<QueryResolveKernelSet> queryResolveKernels;
    bool timestampQueriesStall = false;  // even on GPUs that do not need the stall; nothing sets it yet
    AllocationMap mappedHeaps;
    PassSwitches passes;
    std::atomic<u32> presentCount = 0;
    // Whether an application has queried which extension requests the driver supports.
    std::atomic<bool> hasReportedCapabilities = false;

    // These are destroyed first, while all other members can still be used.
    ToolNotices tools{*this};
    const TranslationTable translationTable;
    DevicePasses passObjects;            // the passes destroy their objects through the device's entries
    std::unique_ptr<VideoDevice> video;  // null below interface 30

    u64 PostSyncAddress() const { return postSyncBuffer->gpuAddress; }
};

}  // namespace BRIVO
