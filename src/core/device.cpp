#include "core/device.h"

#include "core/adapter.h"
#include "platform/module.h"
#include "shader/device_compilers.h"
#include "shader/disk_program_cache.h"

namespace BRIVO {

namespace {

RuntimeMemory::Host MemoryHost(const Adapter& adapter, const ddi::CreateDeviceArguments& arguments) {
    return {
        .runtimeDevice = arguments.runtimeDevice,
        .kernel = arguments.kernelCallbacks,
        .coreLayer = arguments.coreLayerCallbacks,
        .version = ddi::VersionOf(arguments),
        .layouts = adapter.layoutModule.Client(),
        .block = &adapter.block,
        .switches = &adapter.switches,
    };
}

CompileSettings CompileSettingsOf(const Adapter& adapter) {
    const ControlPanelSettings& panel = adapter.controlPanel;
    const bool isScaled = panel.scaleSwitch != 0 && panel.scalePercentage != 0;
    return {.moduleStamps = {adapter.frontEndStamp, adapter.compilerStamp},
            .widensKnownShaders = adapter.profile.ComputeShaderMatch,
            .instrumentationContext = adapter.instrumentation.Context(),
            .isInstrumented = adapter.instrumentation.IsAttached(),
            .hasConservativeCullRule = adapter.switches.conservativeCullRule,
            .scale = isScaled ? static_cast<f32>(panel.scalePercentage) / 100 : 1};
}

// Throws if the GPU can reach memory neither through mappings nor by system addresses.
TranslationTable CreateTranslationTable(const RuntimeMemory& memory, const HardwareSwitches& switches) {
    if (!switches.mapsGpuAddresses && !switches.sharesSystemAddresses) throw Exception(E_INVALIDARG);
    return TranslationTable(memory.Layouts());
}

}  // namespace

Device::Device(Adapter& ofAdapter, const ddi::CreateDeviceArguments& arguments,
               const PerformanceCalls& performanceCalls)
    : adapter(ofAdapter),
      switches(ofAdapter.switches),
      handle(arguments.device),
      runtimeHandle(arguments.runtimeDevice),
      version(ddi::VersionOf(arguments)),
      isLegacy(!version.HasReadsByGpuAddress() || adapter.profile.Identity.D3D9On12Loaded),
      hasD3D9On12(platform::IsModuleLoaded("d3d9on12.dll")),
      kernel(Require(arguments.kernelCallbacks)),
      coreLayer(Require(arguments.coreLayerCallbacks)),
      videoTable(adapter.video.deviceCore.data()),
      memory(MemoryHost(adapter, arguments)),
      binding(adapter, memory, version),
      programs(memory, MemoryKind::Instructions),
      kernels(memory, MemoryKind::Instructions),
      scratch(memory),
      programData(memory, MemoryKind::Buffer, MemoryUsage::Texture),
      workBuffers(memory, MemoryKind::Buffer, MemoryUsage::StatelessAccess),
      debugBuffers(memory, MemoryKind::NormalPriorityBuffer, MemoryUsage::DebugBuffer),
      postSyncPool(memory, MemoryKind::NormalPriorityBuffer, MemoryUsage::DebugBuffer),
      postSyncBuffer(postSyncPool.TakeOwned(4096)),
      systemRoutine(adapter.compiler, kernels, switches.systemRoutine),
      borderColors(memory),
      performance(*this, performanceCalls),
      diskCache(std::make_unique<DiskProgramCache>(adapter.block)),
      programCache(std::make_unique<ProgramCache>(runtimeHandle, version,
                                                  adapter.instrumentation.IsAttached(), diskCache.get())),
      compilers(std::make_unique<DeviceCompilers>(adapter.compiler, *programCache, CompileSettingsOf(adapter),
                                                  switches.urbTable)),
      tasks(*coreLayer, runtimeHandle),
      passes(adapter.controlPanel.antiAliasingLevel, adapter.controlPanel.sharpeningLevel),
      translationTable(CreateTranslationTable(memory, switches)) {}

Device::~Device() = default;

}  // namespace BRIVO
