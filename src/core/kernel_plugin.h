#pragma once

#include <atomic>
#include <mutex>
#include <span>

#include "ddi/front_end_block.h"
#include "platform/module.h"

namespace siblings {
struct QnetConvolutionDesc;
struct QnetKernelAlt;
struct QnetPoolingDesc;
}  // namespace siblings

namespace BRIVO {

// An adapter's access to the deep-learning plug-in. The first query loads it and describes the GPU to it. Any
// number of threads may use it at once.
class QnetPluginState {
  public:
    QnetPluginState(const ddi::FrontEndAdapterBlock& block, u32 engineWord)
        : block_(block), engineWord_(engineWord) {}
    ~QnetPluginState() { module_.KeepLoaded(); }

    // A list of kernels, which the plug-in still owns.
    struct Answer {
        const siblings::QnetKernelAlt* list = nullptr;
        u64 count = 0;
    };

    // These do nothing if the plug-in does not support the GPU, or if the module is missing, unusable or
    // lacks the export. If the plug-in throws, what it has written to `answer` by then still counts.
    void CallGetConvolutionAlt(const siblings::QnetConvolutionDesc& convolution, Answer& answer);
    void CallGetPoolingAlt(const siblings::QnetPoolingDesc& pooling, Answer& answer);
    void CallReleaseMemory(Answer& answer);

  private:
    // An exported function. Each call looks its address up until it is found.
    struct Export {
        const char* name;
        std::atomic<void*> address = nullptr;
    };

    template <class Function, class... Arguments>
    void Call(Export& entry, Arguments... arguments);
    bool LoadQnetPlugin();
    bool InitQnetPluginEngine(const char* deviceName) const;

    const ddi::FrontEndAdapterBlock& block_;
    const u32 engineWord_;
    std::mutex mutex_;  // held while the module is loaded and set up: other threads wait for that
    bool wasLoadAttempted_ = false;
    platform::Module module_;  // does not change after the first attempt to load it
    Export convolutionEntry_{"GetConvolutionAlt"};
    Export poolingEntry_{"GetPoolingAlt"};
    Export releaseEntry_{"ReleaseMemory"};
};

// A query and its result. The destructor returns the result's memory to the plug-in. A query never throws:
// without a usable plug-in, it finds no kernels.
class PluginMemoryHolder {
  public:
    explicit PluginMemoryHolder(QnetPluginState& plugin) : plugin_(plugin) {}
    PluginMemoryHolder(const PluginMemoryHolder&) = delete;
    PluginMemoryHolder& operator=(const PluginMemoryHolder&) = delete;
    ~PluginMemoryHolder() { ReleaseAdapterModuleMemory(); }

    std::span<const siblings::QnetKernelAlt> QueryPluginConvolutionKernels(
        const siblings::QnetConvolutionDesc& convolution);
    std::span<const siblings::QnetKernelAlt> QueryPluginPoolingKernels(
        const siblings::QnetPoolingDesc& pooling);
    // The kernels that the last query found.
    std::span<const siblings::QnetKernelAlt> Kernels() const;

  private:
    void ReleaseAdapterModuleMemory();

    QnetPluginState& plugin_;
    QnetPluginState::Answer answer_;
};
using QnetPluginQuery = PluginMemoryHolder;

}  // namespace BRIVO
