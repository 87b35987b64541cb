#pragma once

#include <memory>

#include "ddi/front_end_block.h"
#include "gpu/cache_control.h"
#include "platform/module.h"
#include "siblings/skm.h"

namespace BRIVO {

// The memory-layout module of an adapter, and the client object that it has created. No adapter can be opened
// without them.
class MemoryLayoutModule {
  public:
    explicit MemoryLayoutModule(ddi::FrontEndAdapterBlock& block);

    siblings::SkmClient* Client() const { return client_.get(); }
    const CacheControl& Caches() const { return caches_; }
    // Whether the vertex-fetch flush of built-in draws writes to a global address.
    bool FlushesToGlobalAddress() const { return flushesToGlobalAddress_; }

  private:
    struct ClientDeleter {
        siblings::SkmAdapterDestroyEntry* destroy;
        void operator()(siblings::SkmClient* client) const;
    };

    platform::Module module_;
    std::unique_ptr<siblings::SkmClient, ClientDeleter> client_;
    CacheControl caches_;
    bool flushesToGlobalAddress_ = false;
};

}  // namespace BRIVO
