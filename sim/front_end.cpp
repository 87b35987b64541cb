#include "sim/front_end.h"

#include <cstring>

namespace sim {

namespace {

constexpr char DriverKey[] = "\\REGISTRY\\MACHINE\\System\\Display\\Video\\0000";

}  // namespace

FrontEnd::FrontEnd() : ddi::OpenAdapterPrivateData{} {
    version = Version;
    adapterCount = 1;
    ddi::FrontEndAdapterBlock& block = Block();
    std::memcpy(block.driverKey, DriverKey, sizeof DriverKey);
    block.platform.platformCode = 1270;
    block.platform.coreFamily = 12;
    block.platform.productFamily = 15;
    block.platform.deviceId = 0x1001;
    block.platform.revisionId = 8;
    block.platform.tier = 2;
    SetBit(620, 20);        // GPU addresses are mapped
    Set<u32>(732, 0x7FE0);  // every interface version
    Set<u32>(1124, 8);      // the GPU's configuration: units of each kind
    Set<u32>(1128, 16);     //
    Set<u32>(1132, 128);    //
    Set<u32>(1136, 8);      //
    Set<u32>(1140, 8);      //
    Set<u32>(1521, 128);    // scratch units
    Set<u32>(1605, 1);      // context-save area in megabytes
    Set<u32>(1609, 128);    // threads that need scratch space
    Set<u32>(1617, 8);      //
    Set<u32>(4892, 0x00020003);
}

}  // namespace sim
