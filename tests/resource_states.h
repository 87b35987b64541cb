#pragma once

#include <map>

#include "ddi/barriers.h"
#include "tests/model_resource.h"

namespace sim {

class CommandList;

// Tracks the state of each subresource, as an application does, and records the barriers that follow from it.
// Where Direct3D leaves a choice, it is made at random: all at once or one by one, in one call or several,
// straight or through another state, by a barrier or by promotion.
class ResourceStates {
  public:
    explicit ResourceStates(std::mt19937& random) : random_(random) {}

    struct ResourceUse {
        const ModelResource& resource;
        u32 subresource;  // or ddi::AllSubresources
        u32 state;
    };
    // Records the barriers that must precede work that uses these subresources in these states. Other
    // resources may go to the common state at the same time, so `uses` must have everything that the work
    // needs.
    void Use(const CommandList& list, const std::vector<ResourceUse>& uses);
    void Use(const CommandList& list, const ModelResource& resource, u32 subresource, u32 state) {
        Use(list, {{resource, subresource, state}});
    }
    void UseAll(const CommandList& list, const ModelResource& resource, u32 state) {
        Use(list, resource, ddi::AllSubresources, state);
    }

    // Records the first half of a barrier to the common state. The subresource's next use records the second
    // half, or else EndSplitBarrier does.
    void BeginSplitBarrier(const CommandList& list, const ModelResource& resource, u32 subresource);
    void EndSplitBarrier(const CommandList& list, const ModelResource& resource, u32 subresource);

    // Records the barrier that makes this texture the active one of those that lie in the same buffer. Its
    // contents are lost. At first none is active, and only active textures may be passed to the other
    // functions.
    void Activate(const CommandList& list, const ModelResource& resource);
    bool IsActive(const ModelResource& resource) const;
    // Whether all subresources are in the common state. The texture need not be active.
    bool IsInCommonState(const ModelResource& resource) const;

    // Brings all active resources back to the common state, with barriers.
    void ReturnToCommonState(const CommandList& list);
    // The return to the common state at the end of ExecuteCommandLists, which needs no barrier. It applies to
    // resources that allow simultaneous access, as all buffers do, and to those that were promoted by reads.
    void Decay();

    // Copy queues find everything in the common state, and leave it there without a barrier.
    bool isOnCopyQueue = false;

  private:
    struct Tracked {
        u32 state = ddi::ResourceState::Common;
        bool isPromoted = false;
        bool isInSplitBarrier = false;
        bool operator==(const Tracked&) const = default;
    };
    std::vector<Tracked>& Of(const ModelResource& resource);
    void Record(const CommandList& list, std::span<const ddi::ResourceBarrier> barriers);
    void Collect(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource, u32 subresource,
                 u32 state);
    void CollectEndOfSplitBarrier(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource,
                                  u32 subresource);
    void Enter(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource, u32 subresource,
               Tracked& now, u32 state);
    bool RandomBool() { return random_() % 2 == 0; }

    std::mt19937& random_;
    // In the order of their first use, so that random choices among them depend only on the seed.
    std::vector<std::pair<const ModelResource*, std::vector<Tracked>>> states_;
    std::map<const Resource*, const ModelResource*> active_;  // by the buffer that they lie in
};

}  // namespace sim
