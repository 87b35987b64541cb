#pragma once

#include <memory>

#include "base/bytes.h"
#include "base/failure.h"
#include "siblings/skm.h"

// Creates layouts, and returns what is needed to allocate their memory.

namespace siblings {

inline u64 GetAllocationSize(const SkmResourceInfo& layout) {
    const u64 size = layout.mainSize + layout.firstAuxSize + layout.secondAuxSize;
    if (layout.operations->IsRoundedTo2M(&layout)) return base::AlignUp(size, 2u << 20);
    if (layout.operations->IsRoundedTo64K(&layout)) return base::AlignUp(size, 64u << 10);
    return size;
}

// Returns the address of memory that the caller has provided, or 0. The runtime expects the unused high bits
// to repeat the highest used one.
inline u64 GetSystemMemoryAddress(const SkmResourceInfo& layout) {
    constexpr unsigned WideAddressesBit = 19;
    const u32 features = layout.client->operations->GetAddressFeatures(layout.client)->addresses;
    const unsigned unused = base::Bit(features, WideAddressesBit) ? 7 : 16;
    return static_cast<u64>(static_cast<i64>(layout.systemMemory << unused) >> unused);
}

// Returns the `driverProtection` of a mapping request, which tells how the GPU may cache the memory.
inline u32 GetCachePolicyIndex(const SkmResourceInfo& layout) {
    constexpr i32 FirstPlatformWithPolicies = 1272;
    if (layout.client->operations->GetPlatform(layout.client)->platformCode < FirstPlatformWithPolicies)
        return 0;
    const SkmCachePolicy* policy = layout.context->cachePolicy;
    const bool compressed = (layout.context->features & SkmFeatures::MultisampleState) != 0 &&
                            (layout.flags3 & SkmFlags3::UncompressedPolicy) == 0;
    return (policy->operations->GetIndex(policy, 0, layout.usage) & 0xF) + (compressed ? 16 : 0);
}

struct LayoutDeleter {
    void operator()(SkmResourceInfo* layout) const {
        static_cast<void>(
            BRIVO::Guard([layout] { layout->client->operations->DestroyLayout(layout->client, layout); }));
    }
};
// A layout record that the driver owns. Its deleter returns it to the module.
using OwnedLayout = std::unique_ptr<SkmResourceInfo, LayoutDeleter>;

// Throws E_OUTOFMEMORY when the module has no layout for the description.
inline OwnedLayout CreateLayout(SkmClient& client, const SkmLayoutDescription& description) {
    OwnedLayout layout(client.operations->CreateLayout(&client, &description));
    if (!layout) throw BRIVO::Exception(E_OUTOFMEMORY);
    return layout;
}

}  // namespace siblings
