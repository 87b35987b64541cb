#include "tests/resource_states.h"

#include "sim/slots.h"
#include "tests/target_views.h"

namespace sim {

namespace {

using ddi::AllSubresources;
using State = ddi::ResourceState;

// Whether the resource can be put to any use from the common state without a barrier.
bool AllowsSimultaneousAccess(const ModelResource& resource) {
    const ddi::ResourceDescription& shape = resource.Description();
    return shape.dimension == ddi::ResourceDimension::Buffer ||
           (shape.flags & ddi::ResourceFlags::SimultaneousAccess) != 0;
}

constexpr u32 PromotedReads = State::NonPixelShaderResource | State::CopySource;

bool IsPromotedTo(const ModelResource& resource, u32 state) {
    return AllowsSimultaneousAccess(resource) || ((PromotedReads | State::CopyDestination) & state) != 0;
}

ddi::ResourceBarrier HalfBarrier(const ModelResource& resource, u32 subresource, u32 state, u32 half) {
    return {ddi::BarrierType::Transition, half, resource.Handle(), subresource, state, State::Common};
}

void Call(const CommandList& list, std::span<const ddi::ResourceBarrier> barriers) {
    list.Call(slot::ResourceBarrier, static_cast<u32>(barriers.size()), barriers.data());
}

}  // namespace

std::vector<ResourceStates::Tracked>& ResourceStates::Of(const ModelResource& resource) {
    const auto found = std::ranges::find(states_, &resource, [](const auto& entry) { return entry.first; });
    if (found != states_.end()) return found->second;
    return states_.emplace_back(&resource, resource.subresources.size()).second;
}

void ResourceStates::Use(const CommandList& list, const std::vector<ResourceUse>& uses) {
    if (isOnCopyQueue) return;
    std::vector<ddi::ResourceBarrier> barriers;
    while (!states_.empty() && RandomBool()) {
        const ModelResource& other = *states_[random_() % states_.size()].first;
        const auto isOther = [&](const ResourceUse& use) { return &use.resource != &other; };
        if (IsActive(other) && std::ranges::all_of(uses, isOther))
            Collect(barriers, other, AllSubresources, State::Common);
    }
    for (const auto& [resource, subresource, state] : uses) Collect(barriers, resource, subresource, state);
    Record(list, barriers);
}

void ResourceStates::Record(const CommandList& list, std::span<const ddi::ResourceBarrier> barriers) {
    if (RandomBool()) return Call(list, barriers);
    for (const ddi::ResourceBarrier& barrier : barriers) Call(list, {&barrier, 1});
}

void ResourceStates::Collect(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource,
                             u32 subresource, u32 state) {
    std::vector<Tracked>& states = Of(resource);
    if (subresource != AllSubresources) {
        CollectEndOfSplitBarrier(barriers, resource, subresource);
        return Enter(barriers, resource, subresource, states[subresource], state);
    }
    const bool areEqual = std::ranges::count(states, states[0]) == std::ssize(states);
    if (areEqual && !states[0].isInSplitBarrier && RandomBool()) {
        Enter(barriers, resource, AllSubresources, states[0], state);
        std::ranges::fill(states, states[0]);
    } else {
        for (u32 i = 0; i < states.size(); ++i) Collect(barriers, resource, i, state);
    }
}

void ResourceStates::Enter(std::vector<ddi::ResourceBarrier>& barriers, const ModelResource& resource,
                           u32 subresource, Tracked& now, u32 state) {
    if (now.state == state) {
        if (state == State::UnorderedAccess) barriers.push_back({ddi::BarrierType::UnorderedAccess});
        return;
    }
    const auto move = [&](u32 after) {
        barriers.push_back(
            {ddi::BarrierType::Transition, 0, resource.Handle(), subresource, now.state, after});
        now = {after};
    };
    if (now.state != State::Common && state != State::Common && RandomBool())
        move(RandomBool() ? State::Common : State::NonPixelShaderResource);
    if (now.state == State::Common && IsPromotedTo(resource, state) && RandomBool()) {
        now = {state, true};
    } else {
        move(state);
    }
}

void ResourceStates::BeginSplitBarrier(const CommandList& list, const ModelResource& resource,
                                       u32 subresource) {
    Tracked& now = Of(resource)[subresource];
    if (isOnCopyQueue || now.state == State::Common) return;
    const auto barrier = HalfBarrier(resource, subresource, now.state, ddi::BarrierFlags::BeginOnly);
    Call(list, {&barrier, 1});
    now.isInSplitBarrier = true;
}

void ResourceStates::EndSplitBarrier(const CommandList& list, const ModelResource& resource,
                                     u32 subresource) {
    std::vector<ddi::ResourceBarrier> barriers;
    CollectEndOfSplitBarrier(barriers, resource, subresource);
    Record(list, barriers);
}

void ResourceStates::CollectEndOfSplitBarrier(std::vector<ddi::ResourceBarrier>& barriers,
                                              const ModelResource& resource, u32 subresource) {
    Tracked& now = Of(resource)[subresource];
    if (!now.isInSplitBarrier) return;
    barriers.push_back(HalfBarrier(resource, subresource, now.state, ddi::BarrierFlags::EndOnly));
    now = {};
}

// An application names both textures, one or none. The runtime's ranged barrier can name only one.
void ResourceStates::Activate(const CommandList& list, const ModelResource& resource) {
    constexpr u32 WasAliasing = 8;
    const ModelResource*& active = active_[resource.sharedMemory];
    for (u32 i = 0; active != nullptr && i < active->subresources.size(); ++i)
        EndSplitBarrier(list, *active, i);
    const ModelResource* const named = RandomBool() ? active : RandomBool() ? &resource : nullptr;
    const auto send = [&](u32 half) {
        const ddi::ResourceBarrier barrier{.type = ddi::BarrierType::Ranged,
                                           .flags = WasAliasing | half,
                                           .resource = named != nullptr ? named->Handle() : nullptr,
                                           .subresource = AllSubresources,
                                           .rangeEnd = ~u64{0}};
        list.Call(slot::ResourceBarrier, 1, &barrier);
    };
    if (RandomBool()) {
        send(0);
    } else {
        send(ddi::BarrierFlags::BeginOnly);
        send(ddi::BarrierFlags::EndOnly);
    }
    active = &resource;
}

bool ResourceStates::IsActive(const ModelResource& resource) const {
    const auto found = active_.find(resource.sharedMemory);
    return resource.sharedMemory == nullptr || (found != active_.end() && found->second == &resource);
}

bool ResourceStates::IsInCommonState(const ModelResource& resource) const {
    return std::ranges::all_of(states_, [&](const auto& entry) {
        return entry.first != &resource ||
               std::ranges::count(entry.second, Tracked{}) == std::ssize(entry.second);
    });
}

void ResourceStates::ReturnToCommonState(const CommandList& list) {
    if (isOnCopyQueue) return;
    std::vector<ddi::ResourceBarrier> barriers;
    for (const auto& [resource, states] : states_) {
        if (IsActive(*resource)) Collect(barriers, *resource, AllSubresources, State::Common);
    }
    Record(list, barriers);
    // So that equal frames record equal barriers: `Use` chooses among the resources in `states_`.
    std::erase_if(states_, [&](const auto& entry) { return IsActive(*entry.first); });
}

void ResourceStates::Decay() {
    for (auto& [resource, states] : states_) {
        for (Tracked& now : states) {
            if (AllowsSimultaneousAccess(*resource) || (now.isPromoted && (now.state & PromotedReads) != 0))
                now = {};
        }
    }
}

}  // namespace sim
