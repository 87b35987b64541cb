#pragma once

#include <memory>
#include <optional>

#include "shadercache/cache_file.h"
#include "shadercache/config.h"
#include "shadercache/entry.h"

namespace ShaderCache::EvictionPolicy {

// Where a new entry goes.
struct Placement {
    Region region;  // with offset 0: to be appended to the file if there is room
    u32 generation = 0;
    std::optional<Key> victim;  // the key of the entry that the region held until now
};

// Decides where new entries are written: at the end of the file, in space that is free again, or in place of
// an entry that is evicted for it. The default functions never evict anything. The cache calls one operation
// at a time.
class IEvictionPolicy {
  public:
    virtual ~IEvictionPolicy() = default;

    virtual bool CanMakeRoom() const { return false; }
    // Called before the file is loaded again. Forgets all regions of the file.
    virtual void ForgetRegions() {}
    virtual void OnEntryLoaded(const Key& /*key*/, const Region& /*region*/, u32 /*generation*/) {}
    virtual void OnDeadSpace(const Region& /*region*/) {}
    // Called when the entry in this region is not used any more. The next flush marks it as dead in the file.
    virtual void OnEntryRemoved(const Region& /*region*/) {}
    // Called when the key was used. The next flush then writes a new generation into its entry, but only once
    // for each key.
    virtual void QueueForUpdate(const Key& /*key*/) {}
    virtual bool HasPendingWork() const { return false; }
    virtual void FlushPendingUpdates(EntryTable& /*entries*/, CacheFile& /*file*/) {}
    // Returns a place for a record. `room` is the size of the largest record that can still be appended.
    virtual Placement Allocate(const Key& /*key*/, u64 recordSize, u64 /*room*/) {
        return {.region = {.recordSize = recordSize}};
    }
};

class NoEvictionPolicy final : public IEvictionPolicy {};

std::unique_ptr<IEvictionPolicy> MakeEvictionPolicy(EvictionPolicyKind kind);

}  // namespace ShaderCache::EvictionPolicy
