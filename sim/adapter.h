#pragma once

#include "ddi/adapter.h"
#include "sim/driver.h"
#include "sim/front_end.h"
#include "sim/function_table.h"
#include "sim/passed_record.h"
#include "sim/runtime/runtime.h"

namespace sim {

// Opens the driver's adapter as the front-end module and the runtime do, and closes it at the end.
class Adapter {
  public:
    explicit Adapter(Runtime& runtime, FrontEnd frontEnd = {});
    ~Adapter();
    Adapter(const Adapter&) = delete;
    Adapter& operator=(const Adapter&) = delete;

    HRESULT Result() const { return result_; }  // of opening it
    bool IsOpen() const { return result_ == S_OK; }
    Runtime& GetRuntime() const { return runtime_; }
    BRIVO::HandleRecord* Handle() const { return static_cast<BRIVO::HandleRecord*>(arguments_.adapter); }

    template <class Function>
    DriverEntry<Function> Entry(Function* ddi::AdapterTable::* entry) const {
        return {table_.*entry};
    }
    // Calls an entry with the adapter's handle first: adapter.Call(&ddi::AdapterTable::GetCaps, &arguments).
    template <class Function, class... Arguments>
    auto Call(Function* ddi::AdapterTable::* entry, Arguments... arguments) const {
        return Entry(entry)(Handle(), Pass(arguments)...);
    }

    std::vector<ddi::DdiVersion> SupportedVersions() const;
    // Asks for a video table, which makes the driver load the video module.
    HRESULT LoadVideoModule() const;

    // The runtime's handles of the two command-list tables: the driver keeps them for all devices, and hands
    // one back for each list.
    const u64 commandListTable, bundleTable;

  private:
    Runtime& runtime_;
    FrontEnd frontEnd_;
    Driver driver_;
    ddi::AdapterTable table_{};
    ddi::OpenAdapterArguments arguments_;
    HRESULT result_;
};

}  // namespace sim
