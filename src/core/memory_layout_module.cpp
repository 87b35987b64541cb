#include "core/memory_layout_module.h"

#include "gpu/hardware_switches.h"
#include "shader/compile_platform.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

siblings::InitializeSkmArguments Describe(const ddi::FrontEndAdapterBlock& block) {
    ddi::PlatformDescription platform = block.platform;
    if (platform.platformCode == UnnamedPlatform || platform.platformCode == 1277)
        platform.platformCode = 1274;
    if (platform.productFamily == UnnamedPlatform || platform.productFamily == 10240)
        platform.productFamily = 3081;

    siblings::InitializeSkmArguments arguments{};
    std::memcpy(arguments.platform, &platform, sizeof platform);
    const u8* bytes = reinterpret_cast<const u8*>(&block);
    arguments.features = bytes + offsetof(ddi::FrontEndAdapterBlock, features);
    arguments.settings = bytes + offsetof(ddi::FrontEndAdapterBlock, settings);
    arguments.hardware = block.hardware;
    arguments.pciAddress = base::Load<u32>(block.pciAddress);
    arguments.driverKey = block.driverKey;
    arguments.version = 5;
    return arguments;
}

}  // namespace

void MemoryLayoutModule::ClientDeleter::operator()(siblings::SkmClient* client) const {
    if (destroy != nullptr) static_cast<void>(Guard([&] { destroy(&client); }));
}

MemoryLayoutModule::MemoryLayoutModule(ddi::FrontEndAdapterBlock& block)
    : module_(siblings::LoadDriverStoreLibrary(block, "qrdskm64.dll")),
      client_(nullptr, {module_.Entry<siblings::SkmAdapterDestroyEntry>("SkmAdapterDestroy")}) {
    auto* initialize = module_.Entry<siblings::InitializeSkmEntry>("InitializeSkm");
    if (initialize == nullptr) throw Exception(E_FAIL);

    DropExcludedFeature(block);

    const siblings::InitializeSkmArguments arguments = Describe(block);
    siblings::SkmClient* client = nullptr;
    CallOutside([&] { initialize(&arguments, &client); });
    if (client == nullptr) throw Exception(E_FAIL);
    client_.reset(client);

    caches_ = CallOutside([&] {
        return CacheControl([client](u32 usage) {
            u32 value = 0;
            return *client->operations->GetUsageMemoryObjectControl(client, &value, 0, usage);
        });
    });
    constexpr u32 FeatureKind = 1, GlobalAddressFeature = 16, NoArgument = 0;
    flushesToGlobalAddress_ = CallOutside([&] {
        return client->operations->QueryFeatureFlag(client, FeatureKind, GlobalAddressFeature, &NoArgument);
    });
}

}  // namespace BRIVO
