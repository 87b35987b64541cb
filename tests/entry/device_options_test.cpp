#include "sim/slots.h"
#include "tests/entry/device_test.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;

constexpr u32 Kept = 0xCDCDCDCD;

class DeviceOptions : public sim::SimulatorTest {
  protected:
    static std::vector<u32> List(const sim::Device& device) {
        u32 count = Kept;
        EXPECT_EQ(device.Call(slot::EnumerateDeviceOptions, &count, nullptr), S_OK);
        std::vector<u32> ids(count, Kept);
        EXPECT_EQ(device.Call(slot::EnumerateDeviceOptions, &count, ids.data()), S_OK);
        --count;
        EXPECT_EQ(device.Call(slot::EnumerateDeviceOptions, &count, ids.data()), E_INVALIDARG)
            << "no room for all";
        return ids;
    }
    static u32 Level(const sim::Device& device, u32 id) {
        u32 level = Kept;
        EXPECT_EQ(device.Call(slot::QueryDeviceOptionSupport, id, &level, nullptr), S_OK);
        return level;
    }
    static std::array<u32, 2> Value(const sim::Device& device, u32 id) {
        u32 level = Kept;
        std::array value{Kept, Kept};
        EXPECT_EQ(device.Call(slot::QueryDeviceOptionSupport, id, &level, value.data()), S_OK);
        return value;
    }

    sim::FrontEnd frontEnd;
};

TEST_F(DeviceOptions, OfOlderInterfacesAreTheDriversOwn) {
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter, ddi::DdiVersion::Of(ddi::Interface20, 8));
    EXPECT_THAT(List(device), ElementsAre(3, 4));
    EXPECT_EQ(Level(device, 3), 1u);
    EXPECT_EQ(Level(device, 5), 0u);
    EXPECT_THAT(Value(device, 4), ElementsAre(1, Kept));
    EXPECT_THAT(Value(device, 2), ElementsAre(Kept, Kept));
}

TEST_F(DeviceOptions, GrowWithVideoSupport) {
    struct Case {
        u32 support;
        std::vector<u32> ids;
        u32 codecLevel;
        std::array<u32, 2> codecs, protection;
    };
    const Case cases[] = {
        {0x7FE0, {3, 4, 2, 5}, 2, {24, 22}, {3, Kept}},   {0x0FE0, {3, 4, 2, 5}, 2, {22, 17}, {3, Kept}},
        {0x07E0, {3, 4, 2, 5}, 1, {17, Kept}, {3, Kept}}, {0x01E0, {3, 4, 2, 5}, 1, {13, Kept}, {2, Kept}},
        {0x00E0, {3, 4, 2}, 1, {12, Kept}, {Kept, Kept}}, {0x0060, {3, 4, 2}, 1, {8, Kept}, {Kept, Kept}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << "support 0x" << c.support);
        const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::InterfaceSupport, c.support));
        const sim::Device device(adapter, ddi::DdiVersion::Of(ddi::Interface30, 4));
        EXPECT_EQ(List(device), c.ids);
        EXPECT_EQ(Level(device, 2), c.codecLevel);
        for (const u32 id : {5, 6, 7}) EXPECT_EQ(Level(device, id), id != 7 ? 1u : 0u) << id;
        EXPECT_EQ(Value(device, 2), c.codecs);
        EXPECT_EQ(Value(device, 5), c.protection);
        EXPECT_THAT(Value(device, 6), ElementsAre(1, Kept));
    }
}

TEST_F(DeviceOptions, DataMustHaveItsSize) {
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    const void* callbacks = &runtime.shaderCacheCallbacks;
    EXPECT_EQ(device.Call(slot::SetDeviceOptionData, 10u, callbacks, 8u), E_INVALIDARG);
    EXPECT_EQ(device.Call(slot::SetDeviceOptionData, 10u, callbacks, 16u), S_OK);
    EXPECT_EQ(device.Call(slot::SetDeviceOption, 4u, 7u), S_OK);

    const u64 data = 5;
    EXPECT_EQ(device.Call(slot::SetDeviceOptionData, 16u, &data, 8u), S_OK);
    const auto* video = reinterpret_cast<const siblings::VideoDeviceContext*>(device.Handle()->reserved[0]);
    EXPECT_EQ(video->option, 5u);
}

}  // namespace
