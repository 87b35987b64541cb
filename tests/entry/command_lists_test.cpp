#include "ddi/command_list.h"
#include "sim/slots.h"
#include "tests/entry/device_test.h"

namespace sim {
namespace {

class CommandListCreation : public DeviceTest {
  protected:
    HRESULT Create(u32 type, u32 engines) {
        const ddi::CreateCommandListArguments arguments{static_cast<ddi::CommandListType>(type), engines, 0,
                                                        0};
        return device->Call(slot::CreateCommandList, &arguments, list.Handle(), runtimeHandle);
    }
    void Destroy() { device->Call(slot::DestroyCommandList, list.Handle()); }

    const PrivateMemory list;
    const u64 runtimeHandle = runtime.NewHandle();
};

TEST_F(CommandListCreation, LeavesVideoToItsModule) {
    constexpr u32 Creation = slot::CreateCommandList.number, Destruction = slot::DestroyCommandList.number;
    struct {
        u32 engines;
        bool isOwn;
        std::vector<std::size_t> videoCalls;
    } const cases[] = {
        {1, true, {}},
        {4, true, {}},
        {16, false, {Creation, Destruction}},
        {32, false, {Creation, Destruction}},
        {64, false, {Creation, Destruction}},
        {48, true, {Destruction}},
    };
    for (const auto& [engines, isOwn, videoCalls] : cases) {
        SCOPED_TRACE(engines);
        EXPECT_EQ(Create(0, engines), S_OK);
        EXPECT_EQ(list.Handle()->object != nullptr, isOwn);
        Destroy();
        EXPECT_EQ(list.Handle()->object, nullptr);
        EXPECT_EQ(Video().TakeCalls(), videoCalls);
    }
}

TEST_F(CommandListCreation, LeavesVideoToItsModuleInOlderInterfacesToo) {
    const Device older(*adapter, ddi::DdiVersion::Of(ddi::Interface30, 4));
    const ddi::OlderCreateCommandListArguments arguments{
        list.Handle(), runtimeHandle, nullptr, {.engines = 16}};
    EXPECT_EQ(older.Call(slot::OlderCreateCommandList, &arguments), S_OK);
    EXPECT_EQ(list.Handle()->object, nullptr);
    EXPECT_THAT(Video().TakeCalls(), testing::ElementsAre(slot::CreateCommandList.number));
}

TEST_F(CommandListCreation, NeedsArgumentsForThePrivateSize) {
    const ddi::CreateCommandListArguments arguments{};
    EXPECT_EQ(device->Call(slot::CalcPrivateCommandListSize, &arguments), 24u);
    EXPECT_EQ(device->Call(slot::CalcPrivateCommandListSize, nullptr), 0u);
    EXPECT_THAT(Errors(), testing::ElementsAre(E_INVALIDARG));
}

TEST_F(CommandListCreation, ChoosesTheTableOfTheList) {
    EXPECT_EQ(Create(0, 1), S_OK);
    EXPECT_EQ(runtime.CommandListTable(runtimeHandle), device->commandListTable);
    Destroy();
    EXPECT_EQ(Create(1, 1), S_OK);
    EXPECT_EQ(runtime.CommandListTable(runtimeHandle), device->bundleTable);
    Destroy();
    EXPECT_EQ(Create(2, 1), E_INVALIDARG);
    EXPECT_EQ(list.Handle()->object, nullptr);
}

}  // namespace
}  // namespace sim
