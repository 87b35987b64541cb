#include <map>
#include <set>

#include "entry/slots.h"
#include "sim/device.h"
#include "tests/fixture.h"

namespace {

using ddi::DdiVersion;

constexpr DdiVersion Version(u64 interface, u64 build) {
    return {interface << 32 | build << 16};
}

struct VersionSizes {
    DdiVersion version;
    std::size_t deviceCore;
    std::size_t commandList;
};
constexpr VersionSizes Sizes[] = {
    {Version(0xC0002, 8), 712, 408},  {Version(0xC000A, 5), 736, 408},   {Version(0xC0014, 8), 736, 440},
    {Version(0xC001E, 4), 736, 464},  {Version(0xC0028, 3), 768, 464},   {Version(0xC0032, 4), 912, 520},
    {Version(0xC003C, 4), 920, 536},  {Version(0xC0046, 6), 968, 544},   {Version(0xC0050, 1), 976, 544},
    {Version(0xC0050, 7), 976, 544},  {Version(0xC0050, 8), 976, 552},   {Version(0xC0050, 91), 976, 552},
    {Version(0xC0050, 92), 976, 560}, {Version(0xC0051, 100), 976, 560},
};

// Slots of the newest tables that have no entry. All others have one.
const std::set<std::size_t> EmptyInLists{69};
const std::set<std::size_t> EmptyInBundles{5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 17, 18, 19,
                                           20, 21, 22, 23, 51, 54, 58, 60, 61, 62, 63, 64, 68, 69};

// The runtime's memory for one table, larger than any of them.
struct TableMemory {
    static constexpr std::size_t Untouched = 0xCDCDCDCDCDCDCDCD;
    std::vector<std::size_t> slots = std::vector<std::size_t>(130, Untouched);

    bool IsUntouchedFrom(std::size_t size) const {
        return std::all_of(slots.begin() + static_cast<std::ptrdiff_t>(size / 8), slots.end(),
                           [](std::size_t slot) { return slot == Untouched; });
    }
};

class DdiTables : public sim::SimulatorTest {
  protected:
    HRESULT Fill(u32 type, TableMemory& table, std::size_t size, u32 kind = 0) {
        return adapter.Call(&ddi::AdapterTable::FillDdiTable, type, table.slots.data(), size, kind, u64{0});
    }

    void ExpectOnlySize(std::size_t size, u32 type, u32 kind = 0) {
        SCOPED_TRACE("table type " + std::to_string(type) + ", kind " + std::to_string(kind));
        for (const std::size_t wrong : {size - 8, size - 4, size + 8}) {
            TableMemory table;
            EXPECT_EQ(Fill(type, table, wrong, kind), E_INVALIDARG) << wrong;
            EXPECT_TRUE(table.IsUntouchedFrom(0)) << wrong;
        }
        TableMemory table;
        EXPECT_EQ(Fill(type, table, size, kind), S_OK);
        EXPECT_TRUE(table.IsUntouchedFrom(size));
        EXPECT_NE(table.slots[size / 8 - 1], TableMemory::Untouched);
    }

    sim::Adapter adapter{runtime};
};

TEST_F(DdiTables, AreFilledInExactlyTheSizeOfTheirVersion) {
    for (const auto& [version, deviceCore, commandList] : Sizes) {
        SCOPED_TRACE(testing::Message() << std::hex << "version 0x" << version.word);
        const sim::Device device(adapter, version);
        ExpectOnlySize(deviceCore, 0);
        ExpectOnlySize(commandList, 1, 0);
        ExpectOnlySize(commandList, 1, 1);
        TableMemory table;
        EXPECT_EQ(Fill(1, table, commandList, 2), E_INVALIDARG);
        EXPECT_TRUE(table.IsUntouchedFrom(0));
    }
}

TEST_F(DdiTables, NeedNoDeviceIfTheyAreTheSameInAllVersions) {
    TableMemory table;
    EXPECT_EQ(Fill(0, table, 976), E_INVALIDARG);
    EXPECT_EQ(Fill(1, table, 560), E_INVALIDARG);
    EXPECT_TRUE(table.IsUntouchedFrom(0));
    for (const auto& [type, size] : std::map<u32, std::size_t>{{2, 56}, {3, 168}, {9, 56}, {20, 16}}) {
        ExpectOnlySize(size, type);
    }
    EXPECT_EQ(Fill(8, table, 28), E_INVALIDARG);
    EXPECT_EQ(Fill(8, table, 24), S_OK);
    EXPECT_TRUE(table.IsUntouchedFrom(24));
    EXPECT_EQ(Fill(8, table, 32), S_OK);
    for (const u32 type : {5, 6, 7, 10, 18, 19, 23}) EXPECT_EQ(Fill(type, table, 56), E_INVALIDARG) << type;
}

TEST_F(DdiTables, AreNeverOptional) {
    u32 count = 5;
    EXPECT_EQ(adapter.Call(&ddi::AdapterTable::GetOptionalDdiTables, &count, nullptr), S_OK);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(adapter.Call(&ddi::AdapterTable::GetOptionalDdiTables, nullptr, nullptr), E_INVALIDARG);
}

TEST_F(DdiTables, OfUnknownInterfacesAreRefused) {
    const sim::Device device(adapter, Version(0xC0049, 0));
    EXPECT_EQ(device.Result(), E_INVALIDARG);
    EXPECT_TRUE(device.IsCreated());
}

TEST_F(DdiTables, HoldTheFormsOfTheirVersion) {
    using Any = void();
    const sim::Device oldest(adapter, Version(0xC0002, 8)), v1E(adapter, Version(0xC001E, 4)),
        v28(adapter, Version(0xC0028, 3)), newest(adapter);
    const auto core = [](const sim::Device& device, std::size_t slot) {
        return device.core.Entry<Any>(slot).function;
    };
    constexpr std::size_t CreateCommandAllocator = 30, QueryNodeMap = 82;
    EXPECT_NE(core(v1E, CreateCommandAllocator), core(v28, CreateCommandAllocator));
    EXPECT_EQ(core(v28, CreateCommandAllocator), core(newest, CreateCommandAllocator));
    EXPECT_EQ(core(oldest, QueryNodeMap + 4), core(newest, QueryNodeMap));

    const auto list = [](const sim::Device& device, std::size_t slot) {
        return device.commandList.Entry<Any>(slot).function;
    };
    constexpr std::size_t Reset = 1;
    EXPECT_NE(list(v1E, Reset), list(v28, Reset));
    EXPECT_EQ(list(v28, Reset), list(newest, Reset));
}

// Calls every entry without a handle. Returns the slots that are empty.
std::set<std::size_t> CallAllWithNothing(const sim::FunctionTable& table) {
    using AnyEntry = HRESULT(void*, void*, void*, void*, void*, void*);
    std::set<std::size_t> empty;
    for (std::size_t i = 0; i < table.Size() / 8; ++i) {
        if (const auto entry = table.Entry<AnyEntry>(i)) {
            EXPECT_NE(entry(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), E_NOTIMPL) << i;
        } else {
            empty.insert(i);
        }
    }
    return empty;
}

TEST(SlotRows, AreAtTheIndexOfTheirNumber) {
    const auto expectInOrder = [](const auto& rows, std::size_t place = 0) {
        for (const auto& row : rows) ASSERT_EQ(row.number, place++) << row.name;
    };
    using namespace BRIVO;
    for (const auto& rows : {DeviceCoreSlots, QueueSlots, PresentationSlots, ExtendedFeatureSlots,
                             PassExperimentSlots, RenderPassSlots})
        expectInOrder(rows);
    expectInOrder(CommandListSlots);
    expectInOrder(CachedBlobSlots, FirstCachedBlobSlot);
}

TEST_F(DdiTables, HaveOnlyKnownGapsAndSurviveANullHandle) {
    for (const auto& row : Sizes) {
        const sim::Device device(adapter, row.version);
        const auto upToTheEnd = [&row](std::set<std::size_t> slots) {
            slots.erase(slots.lower_bound(row.commandList / 8), slots.end());
            return slots;
        };
        EXPECT_THAT(CallAllWithNothing(device.core), testing::IsEmpty());
        EXPECT_EQ(CallAllWithNothing(device.commandList), upToTheEnd(EmptyInLists));
        EXPECT_EQ(CallAllWithNothing(device.bundle), upToTheEnd(EmptyInBundles));
        EXPECT_THAT(CallAllWithNothing(device.queue), testing::ElementsAre(1, 2));
        EXPECT_EQ(CallAllWithNothing(device.presentation).size(), 18u);
        for (const auto* table : {&device.options, &device.passExperiment, &device.renderPasses})
            EXPECT_THAT(CallAllWithNothing(*table), testing::IsEmpty());
    }
}

}  // namespace
