#pragma once

#include "ddi/front_end_block.h"
#include "gpu/cache_control.h"
#include "platform/module.h"
#include "siblings/skm.h"

namespace BRIVO {

// The memory-layout module of an adapter and the client that it made. No adapter opens without one.
class MemoryLayoutModule {
  public:
    explicit MemoryLayoutModule(ddi::FrontEndAdapterBlock& block);
    ~MemoryLayoutModule();
    MemoryLayoutModule(const MemoryLayoutModule&) = delete;
    MemoryLayoutModule& operator=(const MemoryLayoutModule&) = delete;

    siblings::SkmClient* Client() const { return client_; }
    const CacheControl& Caches() const { return caches_; }

  private:
    platform::Module module_;
    siblings::SkmClient* client_ = nullptr;
    CacheControl caches_;
};

}  // namespace BRIVO
