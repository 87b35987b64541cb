#pragma once

#include "sim/adapter.h"

namespace sim {

// A device of the driver, with the function tables that the runtime asks for after creating it. Everything
// that a test makes on the device must go before it does.
class Device {
  public:
    static constexpr ddi::DdiVersion Newest{0x000C0050005C0000};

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

    // Calls a device-core entry by its slot in the newest interface. The arguments have the types that the
    // entry takes.
    template <class Result, class... Arguments>
    Result Call(std::size_t slot, Arguments... arguments) const {
        constexpr std::size_t FirstMoved = 57, SlotsMore = 4;  // of the oldest interface
        const bool isMoved = version_.Interface() <= 0xC0002 && slot >= FirstMoved;
        return core.Entry<Result(BRIVO::HandleRecord*, Arguments...)>(slot + (isMoved ? SlotsMore : 0))(
            Handle(), arguments...);
    }

    FunctionTable core;
    FunctionTable commandList;
    FunctionTable bundle;
    FunctionTable queue;
    FunctionTable presentation;
    FunctionTable options;
    // The runtime's handles of the two command-list tables: the driver hands them back for each list.
    u64 commandListTable;
    u64 bundleTable;

  private:
    void Fill(u32 type, FunctionTable& table, std::size_t size, u32 kind = 0, u64 runtimeTable = 0);

    const Adapter& adapter_;
    const ddi::DdiVersion version_;
    PrivateMemory memory_;
    u64 runtimeDevice_;
    HRESULT result_;
    bool isCreated_;
};

}  // namespace sim
