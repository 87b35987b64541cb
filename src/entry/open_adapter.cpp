#include "entry/open_adapter.h"

#include <memory>

#include "core/adapter.h"
#include "entry/adapter_caps.h"
#include "entry/create_device.h"
#include "entry/ddi_tables.h"
#include "ml/mlss/registry.h"

namespace BRIVO {

namespace {

struct RecordDeleter {
    void operator()(HandleRecord* record) const {
        DestroyThroughRecord<Adapter>(record);
        delete record;
    }
};

// The video module gets the device-core table of the newest interface that the adapter supports.
void ProvideDeviceCoreTable(Adapter& adapter) {
    struct Interface {
        u32 supportBit;
        u32 version;
        int service;
    };
    constexpr Interface NewestFirst[] = {
        {InterfaceSupport::Interface80, ddi::Interface80, 5},
        {InterfaceSupport::Interface70, ddi::Interface70, 4},
        {InterfaceSupport::Interface60, ddi::Interface60, 3},
        {InterfaceSupport::Interface50, ddi::Interface50, 2},
        {InterfaceSupport::Interface40, ddi::Interface40, 1},
        {InterfaceSupport::Interface30, ddi::Interface30, 0},
    };
    for (const Interface& interface : NewestFirst) {
        if (!adapter.switches.Supports(interface.supportBit)) continue;
        // Uses the entries for the interface's first build, whose argument records are the shortest.
        FillDeviceCoreTable(ddi::DdiVersion::Of(interface.version), adapter.video.ownDeviceCore.data());
        adapter.video.services.deviceCoreTables[interface.service] = adapter.video.ownDeviceCore.data();
        return;
    }
}

HRESULT CloseAdapter(HandleRecord* adapter) {
    return Guard([&] {
        ObjectFromHandle<Adapter>(adapter).mlssSelectors->ClearMlssSelectors();
        RecordDeleter()(adapter);
    });
}

constexpr ddi::AdapterTable AdapterEntries = {
    CalcPrivateDeviceSize,  // pfnCalcPrivateDeviceSize
    CreateDevice,           // pfnCreateDevice
    CloseAdapter,           // pfnCloseAdapter
    GetSupportedVersions,   // pfnGetSupportedVersions
    GetCaps,                // pfnGetCaps
    GetOptionalDdiTables,   // pfnGetOptionalDdiTables
    FillDdiTable,           // pfnFillDdiTable
    DestroyDevice,          // pfnDestroyDevice
};

void FillAdapterDdiTable(const ddi::OpenAdapterArguments& arguments, Adapter& adapter) {
    ProvideDeviceCoreTable(adapter);
    *Require(arguments.table) = AdapterEntries;
}

}  // namespace

HRESULT OpenAdapter(ddi::OpenAdapterArguments* arguments) {
    return Guard([&] {
        auto* given = static_cast<ddi::OpenAdapterPrivateData*>(Require(arguments)->adapter);
        if (Require(given)->version != ddi::OpenAdapterPrivateData::Version) throw Exception(E_INVALIDARG);
        given->adapterCount = 1;

        std::unique_ptr<HandleRecord, RecordDeleter> record(new HandleRecord{});
        Adapter& adapter = CreateThroughRecord<Adapter>(record.get(), *arguments, given->adapters[0]);
        adapter.mlssSelectors = std::make_shared<MLSS::MlssSelectorRegistry>();
        FillAdapterDdiTable(*arguments, adapter);
        arguments->adapter = record.release();
    });
}

}  // namespace BRIVO
