#include "entry/open_adapter.h"

#include <memory>

#include "core/adapter.h"
#include "entry/adapter_caps.h"
#include "entry/create_device.h"
#include "entry/ddi_tables.h"

namespace BRIVO {

namespace {

struct RecordDeleter {
    void operator()(HandleRecord* record) const {
        DestroyThroughRecord<Adapter>(record);
        delete record;
    }
};

// The video module gets the device-core table of the newest interface that the adapter supports.
void LendDeviceCoreTable(Adapter& adapter) {
    struct Interface {
        u32 supportBit;
        u32 version;
        int service;
    };
    constexpr Interface NewestFirst[] = {{0x800, 0xC0050, 5}, {0x400, 0xC0046, 4}, {0x200, 0xC003C, 3},
                                         {0x100, 0xC0032, 2}, {0x80, 0xC0028, 1},  {0x40, 0xC001E, 0}};
    for (const Interface& interface : NewestFirst) {
        if ((adapter.block.Word(732) & interface.supportBit) == 0) continue;
        constexpr u64 NewestBuild = 0xFFFF0000;
        FillDeviceCoreTable({static_cast<u64>(interface.version) << 32 | NewestBuild},
                            adapter.video.ownDeviceCore.data());
        adapter.video.services.deviceCoreTables[interface.service] = adapter.video.ownDeviceCore.data();
        return;
    }
}

HRESULT CloseAdapter(HandleRecord* adapter) {
    return Guard([&] {
        ObjectFromHandle<Adapter>(adapter);
        RecordDeleter()(adapter);
    });
}

constexpr ddi::AdapterTable AdapterEntries = {
    CalcPrivateDeviceSize, CreateDevice, CloseAdapter,  GetSupportedVersions, GetCaps,
    GetOptionalDdiTables,  FillDdiTable, DestroyDevice,
};

}  // namespace

HRESULT OpenAdapter(ddi::OpenAdapterArguments* arguments) {
    return Guard([&] {
        auto* given = static_cast<ddi::OpenAdapterPrivateData*>(Require(arguments)->adapter);
        if (Require(given)->version != ddi::OpenAdapterPrivateData::Version) throw Exception(E_INVALIDARG);
        given->adapterCount = 1;

        std::unique_ptr<HandleRecord, RecordDeleter> record(new HandleRecord{});
        LendDeviceCoreTable(CreateThroughRecord<Adapter>(record.get(), *arguments, given->adapters[0]));
        *Require(arguments->table) = AdapterEntries;
        arguments->adapter = record.release();
    });
}

}  // namespace BRIVO
