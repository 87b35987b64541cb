#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "core/control_panel.h"
#include "core/instrumentation.h"
#include "core/kernel_plugin.h"
#include "core/memory_layout_module.h"
#include "core/video_module.h"
#include "ddi/adapter.h"
#include "gpu/hardware_switches.h"
#include "profile/application_profile.h"
#include "shader/compiler_adapter.h"
#include "shader/isa_disassembler.h"
#include "shader/shader_compiler.h"

namespace BRIVO {

namespace MLSS {
class MlssSelectorRegistry;
}

// An opened GPU: its description from the front end, and the services that all its devices share. Built in
// the order of the members and torn down in reverse.
struct Adapter {
    Adapter(const ddi::OpenAdapterArguments& arguments, const ddi::FrontEndAdapterBlock& frontEnd);
    Adapter(const Adapter&) = delete;
    Adapter& operator=(const Adapter&) = delete;

    ddi::FrontEndAdapterBlock block;  // the application profile changes its settings words
    const ddi::AdapterCallbacks* const callbacks;
    ApplicationProfile profile;
    const ControlPanelSettings controlPanel;
    Instrumentation instrumentation;
    MemoryLayoutModule layoutModule;
    const HardwareSwitches switches;
    ShaderCompiler compiler;
    CompilerAdapter kernelCompiler;
    QnetPluginState plugin;
    IsaDisassembler disassembler{block};
    const i64 frontEndStamp;  // both stamps are part of the keys of cached programs
    const i64 compilerStamp;
    VideoModule video;
    // Has no entries: the ML operators choose their kernels from tables of their own.
    std::shared_ptr<MLSS::MlssSelectorRegistry> mlssSelectors;

    // Held while a new device updates the address-space area of `block`.
    std::mutex addressSpaceMutex;
    // The version of the newest device; each device keeps its own.
    std::atomic<ddi::DdiVersion> version{ddi::DdiVersion{}};
    // The runtime's handles of the direct and the bundle command-list table.
    std::atomic<u64> runtimeListTables[2]{};
    // Whether the runtime has asked for marker reporting.
    std::atomic<bool> reportsMarkers = false;
};

}  // namespace BRIVO
