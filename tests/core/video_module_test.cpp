#include "entry/device/fence.h"
#include "sim/device.h"
#include "sim/modules/video_control.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace sim {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class VideoModuleTest : public SimulatorTest {
  protected:
    VideoModuleTest() { Video().Reset(); }

    // Creates and destroys a fence. The video module is told of both.
    static HRESULT MakeFence(const Device& device) {
        const PrivateMemory fence;
        const BRIVO::FenceArguments arguments{};
        const HRESULT result = device.Call(slot::CreateFence, fence.Handle(), &arguments);
        if (result == S_OK) device.Call(slot::DestroyFence, fence.Handle());
        return result;
    }
};

TEST_F(VideoModuleTest, ATableIsNotCalledWhileTheModuleFillsIt) {
    const Adapter adapter(runtime);
    const Device device(adapter);
    Video().whileFilling = [&] { MakeFence(device); };
    ASSERT_EQ(adapter.LoadVideoModule(), S_OK);
    EXPECT_THAT(Video().TakeCalls(), IsEmpty());
    MakeFence(device);
    EXPECT_THAT(Video().TakeCalls(), ElementsAre(slot::CreateFence.number, slot::DestroyFence.number));
}

TEST_F(VideoModuleTest, ItsFaultsAreFailuresOnlyIfItsResultIsNeeded) {
    const Adapter adapter(runtime);
    const Device device(adapter);
    ASSERT_EQ(adapter.LoadVideoModule(), S_OK);
    Video().throws = true;
    EXPECT_EQ(MakeFence(device), S_OK);
    EXPECT_THAT(Video().TakeCalls(), ElementsAre(slot::CreateFence.number, slot::DestroyFence.number));
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), IsEmpty());

    const PrivateMemory object;
    const ddi::CreateCommandListArguments forDecoding{ddi::CommandListType::Commands, 16};
    EXPECT_EQ(device.Call(slot::CreateCommandList, &forDecoding, object.Handle(), 1), E_FAIL);
    EXPECT_EQ(device.Call(slot::CreateProtectedResourceSession, nullptr, object.Handle(), 1), E_FAIL);
    constexpr u32 Decoder = 30;
    const ddi::TypedHandle decoder{object.Handle(), Decoder};
    ddi::MakeObjectsResident request{.count = 1, .objects = &decoder};
    EXPECT_EQ(device.Call(slot::MakeResident, &request), E_FAIL);
    EXPECT_EQ(device.Call(slot::CalcPrivateFenceSize, &request), 0u);
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), ElementsAre(E_FAIL));
}

// One device is made before the module is loaded, one after that.
TEST_F(VideoModuleTest, IsNotCalledForObjectsOfThePasses) {
    ChoosePasses({.antiAliases = true, .sharpens = true});
    const Adapter adapter(runtime);
    {
        const Device early(adapter);
        ASSERT_EQ(adapter.LoadVideoModule(), S_OK);
        const Device late(adapter);
        EXPECT_GT(runtime.CallCount("Allocate"), 0u);
    }
    EXPECT_THAT(Video().TakeCalls(), IsEmpty());
}

}  // namespace
}  // namespace sim
