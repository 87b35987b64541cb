#pragma once

#include "sim/adapter.h"
#include "sim/called_slot.h"
#include "sim/passed_record.h"
#include "sim/slot.h"

namespace sim {

// The mask of the GPU's only node.
inline constexpr u32 FirstNode = 1;

// A device of the driver, with the function tables that the runtime asks for after creating it. Everything
// that a test creates on the device must be destroyed before it.
class Device {
  public:
    static constexpr ddi::DdiVersion Newest = ddi::DdiVersion::Of(ddi::Interface80, 92);

    explicit Device(const Adapter& adapter, ddi::DdiVersion version = Newest);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    HRESULT Result() const { return result_; }  // of creating it and filling its tables
    bool IsCreated() const { return isCreated_; }
    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }
    u64 RuntimeHandle() const { return runtimeDevice_; }
    ddi::DdiVersion Version() const { return version_; }
    Runtime& GetRuntime() const { return adapter_.GetRuntime(); }

    // Calls an entry with the device's handle first: device.Call(slot::QueryNodeMap, count, map). Only
    // entries of the presentation table take no handle.
    template <slot::Table In, class Result, class... Parameters>
    requires(In != slot::Table::CommandList && In != slot::Table::Queue && In != slot::Table::RenderPasses)
    Result Call(slot::Slot<In, Result(Parameters...)> slot,
                std::type_identity_t<Parameters>... arguments) const {
        if constexpr (In == slot::Table::Presentation) {
            return presentation.Entry<Result(Parameters...)>(slot.number)(arguments...);
        } else {
            const CalledSlot called(In == slot::Table::DeviceCore ? slot.number : CalledSlot::None);
            return Entry(slot)(Handle(), Pass(arguments)...);
        }
    }
    // Returns the entry itself, for calls with another handle and for benchmarks. From the command-list
    // table, it is the entry of lists, not of bundles.
    template <slot::Table In, class Result, class... Parameters>
    requires(In != slot::Table::Presentation)
    DriverEntry<Result(slot::Handle, Parameters...)> Entry(slot::Slot<In, Result(Parameters...)> slot) const {
        return {reinterpret_cast<Result (*)(slot::Handle, Parameters...)>(Find(In, slot.number))};
    }

    // The runtime's callback tables, as the driver got them. If the driver calls a callback that the device's
    // version lacks, the program ends.
    ddi::KernelCallbacks kernelCallbacks;
    ddi::CoreLayerCallbacks coreLayerCallbacks;

    // 0 allows background work, 2 forbids it.
    void SetBackgroundProcessingMode(u32 mode) const;

    FunctionTable core;
    FunctionTable commandList;
    FunctionTable bundle;
    FunctionTable queue;
    FunctionTable presentation;
    FunctionTable options;
    FunctionTable passExperiment;
    FunctionTable renderPasses;
    // The runtime's handles of the two command-list tables, the same as in the adapter.
    u64 commandListTable;
    u64 bundleTable;

  private:
    void* Find(slot::Table table, u32 number) const;
    void Fill(slot::Table type, FunctionTable& table, std::size_t size, u32 kind = 0, u64 runtimeTable = 0);

    const Adapter& adapter_;
    const ddi::DdiVersion version_;
    PrivateMemory memory_;
    u64 runtimeDevice_;
    HRESULT result_;
    bool isCreated_;
};

}  // namespace sim
