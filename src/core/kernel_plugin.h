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

// The deep-learning plug-in, as one adapter uses it: the first query loads it and tells it of the GPU. Any
// number of threads may ask at once.
class QnetPluginState {
  public:
    QnetPluginState(const ddi::FrontEndAdapterBlock& block, u32 engineWord)
        : block_(block), engineWord_(engineWord) {}
    ~QnetPluginState() { module_.KeepLoaded(); }

    // A list of kernels, which stays the plug-in's.
    struct Answer {
        const siblings::QnetKernelAlt* list = nullptr;
        u64 count = 0;
    };

    // These do nothing when the GPU's family has no plug-in, or the module is not there, is not usable or
    // lacks the export. What the plug-in has written before it throws counts all the same.
    void CallGetConvolutionAlt(const siblings::QnetConvolutionDesc& convolution, Answer& answer);
    void CallGetPoolingAlt(const siblings::QnetPoolingDesc& pooling, Answer& answer);
    void CallReleaseMemory(Answer& answer);

  private:
    // Its address is looked up when it is first called, and kept once it is found.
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
    std::mutex mutex_;  // held while the module is loaded and set up: others need it too
    bool wasLoadAttempted_ = false;
    platform::Module module_;  // does not change after that
    Export convolutionEntry_{"GetConvolutionAlt"};
    Export poolingEntry_{"GetPoolingAlt"};
    Export releaseEntry_{"ReleaseMemory"};
};

// One query and its answer, which goes back to the plug-in with this object. A query never fails: whatever is
// missing or goes wrong, there are just no kernels.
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
