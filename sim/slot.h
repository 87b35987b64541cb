#pragma once

#include <cstddef>

#include "base/handle.h"

namespace ddi {
struct CreateShaderArguments;
}

// The slot of a driver entry: its table, number and signature. A signature leaves out the first argument if
// it is the handle of the device, list or queue.

namespace slot {

// The runtime's numbers of the tables.
enum class Table : u32 {
    DeviceCore = 0,
    CommandList = 1,
    Queue = 2,
    Presentation = 3,
    ExtendedFeatures = 8,
    PassExperiment = 9,
    RenderPasses = 20,
    CachedBlobs = ~0u,  // not a table of its own, but a part of the oldest device-core table
};

template <Table In, class Signature>
struct Slot {
    u32 number;
};

using Handle = BRIVO::HandleRecord*;

// clang-format off
template <class Signature> using DeviceSlot = Slot<Table::DeviceCore, Signature>;
template <class Signature> using ListSlot = Slot<Table::CommandList, Signature>;
template <class Signature> using QueueSlot = Slot<Table::Queue, Signature>;
template <class Signature> using PresentationSlot = Slot<Table::Presentation, Signature>;
template <class Signature> using FeatureSlot = Slot<Table::ExtendedFeatures, Signature>;
template <class Signature> using PassSlot = Slot<Table::PassExperiment, Signature>;
template <class Signature> using RenderPassSlot = Slot<Table::RenderPasses, Signature>;
template <class Signature> using CachedBlobSlot = Slot<Table::CachedBlobs, Signature>;

// Signatures that many slots share.
using PrivateSizeSlot = DeviceSlot<std::size_t(const void* arguments)>;
using DestroySlot = DeviceSlot<void(Handle)>;
using CreateShaderSlot = DeviceSlot<void(const ddi::CreateShaderArguments*, Handle)>;
template <class Description> using ViewSlot = DeviceSlot<void(const Description*, u64 descriptor)>;
using MetaCommandSlot = ListSlot<void(Handle metaCommand, const void* parameters, std::size_t size)>;
using RootViewSlot = ListSlot<void(u32 parameter, u64 address)>;
// clang-format on

}  // namespace slot
