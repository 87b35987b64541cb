#pragma once

#include <map>

#include "ddi/barriers.h"
#include "tests/model_resource.h"

namespace sim {

class CommandList;

// The state of each subresource, as an application keeps it, and the barriers that follow from it. Where
// Direct3D leaves a choice, chance decides: all at once or one by one, in one call or several, straight or
// through another state, by a barrier or by promotion.
class ResourceStates {
  public:
    explicit ResourceStates(std::mt19937& random) : random_(random) {}

    // Goes in front of a call that uses the subresource, or all of them, in this state.
    void Use(const CommandList& list, const ModelResource& resource, u32 subresource, u32 state);
    void UseAll(const CommandList& list, const ModelResource& resource, u32 state) {
        Use(list, resource, ddi::AllSubresources, state);
    }

    // The first half of a barrier to the common state. Whoever needs the subresource records the second.
    void BeginLeaving(const CommandList& list, const ModelResource& resource, u32 subresource);
    void EndLeaving(const CommandList& list, const ModelResource& resource, u32 subresource);

    // Of textures that lie in the same buffer only one is in use, at first none. This barrier puts another in
    // its place, whose contents are lost; the other functions must not see the rest.
    void Activate(const CommandList& list, const ModelResource& resource);
    bool IsActive(const ModelResource& resource) const;

    // Back to the common state, with barriers.
    void Rest(const CommandList& list);
    // What the end of an ExecuteCommandLists does by itself: resources that allow simultaneous access, as all
    // buffers do, and what reads have promoted.
    void Decay();

    // Copy queues find everything in the common state, and leave it there without a barrier.
    bool isOnCopyQueue = false;

  private:
    struct Tracked {
        u32 state = ddi::ResourceState::Common;
        bool isPromoted = false;
        bool isLeaving = false;
        bool operator==(const Tracked&) const = default;
    };
    std::vector<Tracked>& Of(const ModelResource& resource);
    void Collect(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource, u32 subresource,
                 u32 state);
    void CollectEndOfLeaving(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource,
                             u32 subresource);
    void Enter(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource, u32 subresource,
               Tracked& now, u32 state);
    bool Chance() { return random_() % 2 == 0; }

    std::mt19937& random_;
    std::map<const ModelResource*, std::vector<Tracked>> states_;
    std::map<const BRIVO::HandleRecord*, const ModelResource*> active_;  // by the buffer that they lie in
};

}  // namespace sim
