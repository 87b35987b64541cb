#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/module.h"
#include "siblings/kernel_plugin.h"

// What a test can see and change of the stand-in for the deep-learning plug-in.

namespace sim {

// A kernel of an answer, before it is handed out.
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
    // Whether a convolution wants its filter reordered, and where in the answer that kernel stands.
    enum class Reorder { None, First, Last };

    Reorder reorder = Reorder::None;
    bool precompiles = false;  // all kernels but the reorder
    std::vector<std::string> missingExports;
    // Called by each entry: before it does anything, but after a release. May throw.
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
    // Tests that let each allocation of the driver fail in turn leave the plug-in's out here.
    void (*runOutsideDriver)(const std::function<void()>& work) = [](const auto& work) { work(); };

    // Empty when all is well.
    std::string Complaints() const {
        return misuse +
               (liveAnswers != 0 ? std::to_string(liveAnswers) + " answers were not released; " : "");
    }
    void Forget() { static_cast<PluginSettings&>(*this) = {}; }
};

// The control of the module that the driver finds by its name.
inline PluginControl& Plugin() {
    static const platform::Module module = platform::Module::Load(siblings::QnetPluginModule);
    return *module.Entry<PluginControl*()>("GetPluginControl")();
}

}  // namespace sim
