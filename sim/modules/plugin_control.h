#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/module.h"
#include "siblings/kernel_plugin.h"

// What a test can see and change of the stand-in for the deep-learning plug-in.

namespace sim {

// A kernel in the answer to a query, before the driver gets it.
struct PluginKernel {
    siblings::QnetKernelKind kind{};
    std::string text;
    std::string options;
    std::array<u64, 3> globalSize;
    std::array<u64, 3> localSize;
    u64 reorderedWeightBytes = 0;
    bool isPrecompiled = false;
};

struct PluginSettings {
    enum class Call { SetEngine, Query, Release };
    // Whether a convolution needs a kernel that reorders its filter, and whether this kernel is the first or
    // the last in the answer.
    enum class Reorder { None, First, Last };

    Reorder reorder = Reorder::None;
    bool precompiles = false;  // all kernels but the reorder
    std::vector<std::string> missingExports;
    // Called by each entry: by a query before it returns its answer, by the others at their end. May throw.
    std::function<void(Call)> onCall;
    // Called with each answer, to change or to clear it.
    std::function<void(std::vector<PluginKernel>&)> onAnswer;

    // What the module was called with.
    struct Engine {
        std::string deviceName;
        u32 engineWord;
        std::string version;
        std::string extensions;
    };
    std::vector<Engine> engines;
    std::vector<siblings::QnetConvolutionDesc> convolutions;
    std::vector<siblings::QnetPoolingDesc> poolings;

    std::size_t liveAnswers = 0;
    std::string misuse;
};

struct PluginControl : PluginSettings {
    // Runs the plug-in's work. Tests that make each allocation of the driver fail in turn exclude the
    // plug-in's here.
    void (*runOutsideDriver)(const std::function<void()>& work) = [](const auto& work) { work(); };

    // Describes what the driver has done wrong, and what it has not released. Empty if all is well.
    std::string Problems() const {
        return misuse +
               (liveAnswers != 0 ? std::to_string(liveAnswers) + " answers were not released; " : "");
    }
    void Reset() { static_cast<PluginSettings&>(*this) = {}; }
};

// The control of the module that the driver finds by its name.
inline PluginControl& Plugin() {
    static const platform::Module module = platform::Module::Load(siblings::QnetPluginModule);
    return *module.Entry<PluginControl*()>("GetPluginControl")();
}

}  // namespace sim
