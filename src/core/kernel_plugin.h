#pragma once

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

    // Null when the GPU's family has no plug-in, the module is not there or not usable, or lacks the export.
    template <class Function>
    Function* Entry(const char* name) {
        return LoadQnetPlugin() ? module_.Entry<Function>(name) : nullptr;
    }

  private:
    bool LoadQnetPlugin();
    bool InitQnetPluginEngine(const char* deviceName) const;

    const ddi::FrontEndAdapterBlock& block_;
    const u32 engineWord_;
    std::mutex mutex_;  // held while the module is loaded and set up: others need it too
    bool wasLoadAttempted_ = false;
    platform::Module module_;  // does not change after that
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
    // Of the last query.
    std::span<const siblings::QnetKernelAlt> Kernels() const;

  private:
    template <class Description>
    std::span<const siblings::QnetKernelAlt> Query(const char* entryName, const Description& operation);
    void ReleaseAdapterModuleMemory();

    QnetPluginState& plugin_;
    const siblings::QnetKernelAlt* list_ = nullptr;
    u64 count_ = 0;
};
using QnetPluginQuery = PluginMemoryHolder;

}  // namespace BRIVO
