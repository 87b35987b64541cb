#include "sim/meta_command.h"
#include "sim/pipelines.h"
#include "sim/slots.h"
#include "tests/entry/device_test.h"

// Libraries, state objects and meta-commands, of which the video module keeps a part.

namespace sim {
namespace {

using testing::ElementsAre;
using VideoShares = DeviceTest;

TEST_F(VideoShares, FollowTheDriversInALibrary) {
    Video().answer = 100;
    {
        const PipelineLibrary library(*device);
        EXPECT_EQ(device->Call(slot::AddPipelineStateToLibrary, nullptr, nullptr, 0), E_INVALIDARG);
        EXPECT_EQ(device->Call(slot::CalcSerializedLibrarySize, library.Handle()), 104u);
        u8 bytes[104];
        EXPECT_EQ(device->Call(slot::SerializeLibrary, library.Handle(), bytes), S_OK);
        EXPECT_EQ(Video().libraryDestination, bytes + 4);

        EXPECT_EQ(device->Call(slot::AddPipelineStateToLibrary, library.Handle(), nullptr, 0), S_OK);
        EXPECT_EQ(device->Call(slot::CalcSerializedLibrarySize, library.Handle()), 0u);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    }
    EXPECT_THAT(Video().TakeCalls(), ElementsAre(85, 86, 87, 88, 89, 90));
}

TEST_F(VideoShares, IncludeStateObjects) {
    Video().answer = 100;
    BRIVO::HandleRecord first, grown;
    const ddi::AddToStateObjectArguments arguments{{3, 0, nullptr}, &first};
    EXPECT_EQ(device->Call(slot::CalcPrivateStateObjectSize, &arguments), 124u);
    EXPECT_EQ(device->Call(slot::CalcPrivateAddToStateObjectSize, &arguments), 132u);
    EXPECT_EQ(device->Call(slot::CreateStateObject, &arguments.addition, &first, 1), S_OK);
    EXPECT_EQ(device->Call(slot::AddToStateObject, &arguments, &grown, 2), S_OK);
    device->Call(slot::GetRaytracingAccelerationStructurePrebuildInfo, nullptr, nullptr);
    EXPECT_EQ(device->Call(slot::CheckDriverMatchingIdentifier, 0, nullptr), 0u);
    EXPECT_EQ(device->Call(slot::GetShaderIdentifier, &grown, u"hit"), nullptr);
    EXPECT_EQ(device->Call(slot::GetShaderStackSize, &grown, u"hit"), 0u);
    EXPECT_EQ(device->Call(slot::GetPipelineStackSize, &grown), 0u);
    for (BRIVO::HandleRecord* handle : {&first, &grown}) device->Call(slot::DestroyStateObject, handle);
    EXPECT_EQ(grown.object, nullptr);
    EXPECT_THAT(Video().TakeCalls(), ElementsAre(105, 106, 107, 107, 108, 109, 115, 116));
}

TEST_F(VideoShares, AreDestroyedWithAMetaCommandThatCannotBeCreated) {
    const u8 tooShort[8]{};
    const MetaCommand command(*device, guid::Gemm, tooShort, sizeof tooShort);
    EXPECT_EQ(command.Result(), E_INVALIDARG);
    EXPECT_EQ(command.Handle()->object, nullptr);
    EXPECT_THAT(Video().TakeCalls(),
                ElementsAre(slot::CalcPrivateMetaCommandSize.number, slot::DestroyMetaCommand.number));
}

}  // namespace
}  // namespace sim
