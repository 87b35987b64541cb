#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/module.h"
#include "siblings/compiler_adapter.h"

// What a test can see and change of the stand-in for the compiler adapter module.

namespace sim {

// How a precompiled kernel takes its arguments.
struct BinaryForm {
    bool takesAddresses = false;  // of its buffers, in place of their views
    bool argumentsComeFirst = false;
    bool isForMetaCommand = false;  // it has a binding table, as KZ kernels do
};

struct KernelCompilerControl {
    enum class Call { Initialize, Compile, Release };

    // The binary of an OpenCL C text, as an application or a plug-in would supply it. Throws if the text does
    // not compile.
    std::vector<u8> (*Precompile)(const std::string& text, const std::string& options, BinaryForm form);

    // Runs each compile. Its allocations depend on what is in the build folder, so tests that make each
    // allocation fail in turn exclude them here.
    void (*runCompiler)(const std::function<void()>& compile) = [](const auto& compile) { compile(); };

    // Called when an initialization or a compile starts, and when a release ends. May throw.
    std::function<void(Call)> onCall;
    // Called with what a compile has made, to change it.
    std::function<void(siblings::KernelBinaryRecord&, siblings::SignatureProgram&)> onKernel;
    std::function<void(siblings::KzKernelDescription&)> onKzKernel;
    bool refusesToInitialize = false;

    std::atomic<unsigned> initializations = 0;
    std::atomic<unsigned> closings = 0;
    std::atomic<unsigned> compiles = 0;
    // The number of compiles that had to run clang, because the build folder had no result for them.
    std::atomic<unsigned> clangRuns = 0;

    // What the module was last called with.
    struct Inputs {
        ddi::PlatformDescription openedFor;
        ddi::PlatformDescription initializedFor;
        std::string code;
        std::string options;
        std::string commandLine;
        bool takesViews;
        const void* released;
    } last{};

    // Returns and clears the errors of texts that did not compile. Errors that no test takes count as
    // problems.
    std::string TakeErrors() {
        const std::lock_guard lock(mutex);
        return std::exchange(errors, {});
    }

    // Describes errors that no test has taken, and kernels that were released wrongly or not at all. Empty if
    // all is well.
    std::string Problems() const {
        const std::lock_guard lock(mutex);
        return errors + misuse + (live != 0 ? std::to_string(live) + " kernels were not released; " : "");
    }

    void Reset() {
        const std::lock_guard lock(mutex);
        onCall = nullptr;
        onKernel = nullptr;
        onKzKernel = nullptr;
        refusesToInitialize = false;
        initializations = closings = compiles = clangRuns = 0;
        last = {};
        errors.clear();
        misuse.clear();
    }

    mutable std::mutex mutex;  // guards `last` and what follows
    std::size_t live = 0;
    std::string errors;
    std::string misuse;
};

// The control of the module that the driver finds by its name.
inline KernelCompilerControl& KernelCompiler() {
    static const platform::Module module = platform::Module::Load("OmniBridgeModule64.dll");
    return *module.Entry<KernelCompilerControl*()>("GetKernelCompilerControl")();
}

}  // namespace sim
