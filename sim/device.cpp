#include "sim/device.h"

#include <array>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "sim/slots.h"

namespace sim {

namespace {

// The sizes in bytes of two tables, for each version that changed them, newest first.
struct TableSizes {
    u64 from;
    u32 core;
    u32 commandList;
};
constexpr TableSizes Sizes[] = {
    {0x000C0050005C0000, 976, 560},
    {0x000C005000080000, 976, 552},
    {0x000C005000000000, 976, 544},
    {0x000C004600000000, 968, 544},
    {0x000C003C00000000, 920, 536},
    {0x000C003200000000, 912, 520},
    {0x000C002800000000, 768, 464},
    {0x000C001E00000000, 736, 464},
    {0x000C001400000000, 736, 440},
    {0x000C000A00000000, 736, 408},
    {0, 712, 408},
};

const TableSizes& SizesOf(ddi::DdiVersion version) {
    const TableSizes* sizes = Sizes;
    while (version.word < sizes->from) ++sizes;
    return *sizes;
}

// How many callbacks the runtime's tables have, for each interface that changed this, newest first.
struct CallbackCounts {
    u32 from;
    u32 kernel;
    u32 coreLayer;
};
constexpr CallbackCounts Counts[] = {
    {ddi::Interface60, 66, 18},
    {ddi::Interface50, 64, 17},
    {ddi::Interface40, 63, 14},
    {ddi::Interface20, 62, 14},
    {0, 62, 12},
};

const CallbackCounts& CountsOf(ddi::DdiVersion version) {
    const CallbackCounts* counts = Counts;
    while (version.Interface() < counts->from) ++counts;
    return *counts;
}

[[noreturn]] void CallPastTheEnd() {
    std::fputs("The driver makes a call that the device's version of the runtime does not have.\n", stderr);
    std::abort();
}

template <class Table>
Table FirstOf(const Table& table, u32 count) {
    auto slots = std::bit_cast<std::array<void*, sizeof(Table) / sizeof(void*)>>(table);
    std::fill(slots.begin() + count, slots.end(), reinterpret_cast<void*>(&CallPastTheEnd));
    return std::bit_cast<Table>(slots);
}

}  // namespace

Device::Device(const Adapter& adapter, ddi::DdiVersion version)
    : kernelCallbacks(FirstOf(adapter.GetRuntime().kernelCallbacks, CountsOf(version).kernel)),
      coreLayerCallbacks(FirstOf(adapter.GetRuntime().coreLayerCallbacks, CountsOf(version).coreLayer)),
      commandListTable(adapter.commandListTable),
      bundleTable(adapter.bundleTable),
      adapter_(adapter),
      version_(version),
      memory_(adapter.IsOpen() ? adapter.Call(&ddi::AdapterTable::CalcPrivateDeviceSize, nullptr) : 0),
      runtimeDevice_(adapter.GetRuntime().NewHandle()),
      result_(adapter.Result()),
      isCreated_(false) {
    if (!adapter.IsOpen()) return;
    const ddi::CreateDeviceArguments arguments{.runtimeDevice = runtimeDevice_,
                                               .interfaceVersion = version.Interface(),
                                               .version = static_cast<u32>(version.word),
                                               .kernelCallbacks = &kernelCallbacks,
                                               .device = memory_.Handle(),
                                               .coreLayerCallbacks = &coreLayerCallbacks};
    result_ = adapter.Call(&ddi::AdapterTable::CreateDevice, &arguments);
    isCreated_ = result_ == S_OK;
    const TableSizes& sizes = SizesOf(version);
    using enum slot::Table;
    Fill(DeviceCore, core, sizes.core);
    Fill(CommandList, commandList, sizes.commandList, 0, commandListTable);
    Fill(CommandList, bundle, sizes.commandList, 1, bundleTable);
    Fill(Queue, queue, 56);
    Fill(Presentation, presentation, 168);
    Fill(ExtendedFeatures, options, 32);
    Fill(PassExperiment, passExperiment, 56);
    Fill(RenderPasses, renderPasses, 16);
}

void* Device::Find(slot::Table table, u32 number) const {
    using enum slot::Table;
    switch (table) {
        case DeviceCore: {
            constexpr u32 CachedBlobSlots = 4;
            const bool isPushed = version_.Interface() <= ddi::Interface2 && number >= slot::MapHeap.number;
            return core.At(isPushed ? number + CachedBlobSlots : number);
        }
        case CachedBlobs:
            return core.At(number);
        case CommandList:
            return commandList.At(number);
        case Queue:
            return queue.At(number);
        case Presentation:
            return presentation.At(number);
        case ExtendedFeatures:
            return options.At(number);
        case PassExperiment:
            return passExperiment.At(number);
        case RenderPasses:
            return renderPasses.At(number);
    }
    return nullptr;
}

void Device::SetBackgroundProcessingMode(u32 mode) const {
    constexpr u32 KeepMeasurements = 0, Garbage = 0xCDCDCDCD;
    u32 needsMeasurements = Garbage;
    Call(slot::SetBackgroundProcessingMode, mode, KeepMeasurements, &needsMeasurements);
    if (needsMeasurements != 0)
        throw std::runtime_error("The driver requests measurements that the simulator does not make.");
}

void Device::Fill(slot::Table type, FunctionTable& table, std::size_t size, u32 kind, u64 runtimeTable) {
    table = FunctionTable(size);
    if (result_ != S_OK) return;
    result_ = adapter_.Call(&ddi::AdapterTable::FillDdiTable, static_cast<u32>(type), table.Data(), size,
                            kind, runtimeTable);
}

Device::~Device() {
    if (!isCreated_) return;
    GetRuntime().DiscardBackgroundWork();
    adapter_.Entry (&ddi::AdapterTable::DestroyDevice)(Handle());
}

}  // namespace sim
