#pragma once

#include "shader/program_storage.h"
#include "shadercache/device_cache.h"

namespace BRIVO {

// The driver's own disk cache, as one device uses it: kernel sets go there, and no other program. The first
// load or store opens it. Without a disk cache every set is missing and none is stored.
class DiskProgramCache {
  public:
    explicit DiskProgramCache(const ddi::FrontEndAdapterBlock& adapter) : adapter_(adapter) {}

    std::optional<Program<KernelSet>> LoadProgramFromDiskCache(u64 setKey);
    // Ignores failures: the set is then not stored.
    void StoreProgramToDiskCache(u64 setKey, const KernelSet& set);

  private:
    const ddi::FrontEndAdapterBlock& adapter_;
    ShaderCacheSlot slot_;
};

}  // namespace BRIVO
