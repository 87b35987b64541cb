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
// `CreateDevice` finishes it: the last steps need a handle that is good.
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
    // The application speaks an interface below 60, itself or through D3D9On12: no pipeline state of it has
    // derivatives, and the driver reads nothing by GPU address.
    const bool isLegacy;
    const bool hasD3D9On12;  // in the process when the device was made; it may come after the adapter
    const ddi::KernelCallbacks* const kernel;
    const ddi::CoreLayerCallbacks* const coreLayer;
    // The video module's device-core table: the entries call on through it. Slots of absent entries are null.
    const std::atomic<void*>* const videoTable;

    const RuntimeMemory memory;
    const LayoutBinding binding;

    ProgramMemory programs;     // the programs of pipeline states
    GpuPool kernels;            // the driver's own programs
    ScratchMemory scratch;      // what programs spill
    ProgramMemory programData;  // what programs bring along to read
    GpuPool workBuffers;        // what the programs of one pipeline state work in
    GpuPool debugBuffers;       // of the instrumentation tool and of the ray-tracing library
    GpuPool postSyncPool;
    const GpuPool::Owned postSyncBuffer;  // where flushes write when nobody reads what they write

    KernelBinaryCache kernelBinaries{kernels};
    KRTDebugBufferAllocator rayTracingDebugBuffers{debugBuffers};
    ToolBuffers toolBuffers{debugBuffers}, toolKernels{kernels};  // what the instrumentation tool holds

    const SystemRoutine systemRoutine;
    BorderColorPool borderColors;
    PerformanceInterface performance;
    const std::unique_ptr<DiskProgramCache> diskCache;
    const std::unique_ptr<ProgramCache> programCache;  // the runtime lends its cache as a device option
    const std::unique_ptr<DeviceCompilers> compilers;
    ShaderTracking shaderTracking;
    DeviceTaskRing tasks;

    std::shared_ptr<QueryResolveKernelSet> queryResolveKernels;
    bool timestampQueriesStall = false;  // on any GPU; nothing sets it yet
    AllocationMap mappedHeaps;
    PassSwitches passes;
    std::atomic<u32> presentCount = 0;
    // An application has asked what requests the driver takes.
    std::atomic<bool> hasAnsweredCapabilities = false;

    // These go first, while all the rest is still there to be used.
    ToolNotices tools{*this};
    const TranslationTable translationTable;
    DevicePasses passObjects;            // they give their objects back through the device's entries
    std::unique_ptr<VideoDevice> video;  // null below interface 30

    u64 PostSyncAddress() const { return postSyncBuffer->gpuAddress; }
};

}  // namespace BRIVO
