#include "resources/extension_request.h"

#include <thread>

#include "sim/command_list.h"
#include "sim/slots.h"
#include "tests/resources/fixture.h"
#include "tests/resources/request_buffer.h"

namespace BRIVO {
namespace {

class ExtensionRequestTest : public ResourceTest {
  protected:
    ExtensionRequestTest() : ResourceTest(sim::FrontEnd().With(sim::BlockWord::PlatformCode, 1210)) {}
    u16 MipsOfNextResource() const {
        return DriverObject(sim::Resource(*device, DescribeTexture(Format::R8_UNORM, 64, 64)))
            .Shape()
            .mipCount;
    }
};

TEST_F(ExtensionRequestTest, RequestsLieInMemoryOfTheProcess) {
    RequestBuffer request(*device, 65536);
    EXPECT_EQ(request.Buffer().Description().width, 65536u);
    EXPECT_EQ(request.Read<u64>(65528), 0u);
    EXPECT_EQ(runtime.CallCount("Allocate"), 0u);
    EXPECT_THAT(sim::Video().TakeCalls(),
                testing::Not(testing::Contains(slot::CreateHeapAndResource.number)));
    EXPECT_NE(DriverObject(request.Buffer()).Extension(), nullptr);

    const sim::Resource tooLarge(
        *device, DescribeBuffer((u64{1} << 32 | 16) | ddi::ResourceDescription::ExtensionHeapWidth),
        sim::UploadMemory);
    EXPECT_EQ(tooLarge.Result(), E_INVALIDARG);
}

TEST_F(ExtensionRequestTest, CapabilitiesAreAnsweredInPlace) {
    RequestBuffer request(*device);
    EXPECT_EQ(request.Send(0, "CAPSEXTNFUNC", 107), Unanswered);
    EXPECT_EQ(request.Send(0, "CAPSEXTNFUNC", 108), S_OK);
    const u32 gpu[] = {16, 8, 1210, 8, 128, 8};
    EXPECT_EQ(request.Read<u32>(36), 0x1000002u);
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(request.Read<u32>(44 + 4 * i), gpu[i]);

    request.Write<u32>(56, 77);
    request.Write<u32>(100, 88);
    EXPECT_EQ(request.Send(0, "CAPSEXTNFU02", 255), Unanswered);
    EXPECT_EQ(request.Send(0, "CAPSEXTNFU02", 256), S_OK);
    EXPECT_EQ(request.Read<u32>(44), 3u);
    EXPECT_EQ(request.Read<u32>(48), 4u);
    for (u32 i = 0; i < 6; ++i) EXPECT_EQ(request.Read<u32>(104 + 4 * i), gpu[i]);
    EXPECT_EQ(request.Read<u32>(56), 77u);
    EXPECT_EQ(request.Read<u32>(100), 88u);
    EXPECT_EQ(request.Send(0, "RESCEXTNFUNC", 256), Unanswered);
}

TEST_F(ExtensionRequestTest, FunctionsAreAcceptedOrRefused) {
    RequestBuffer request(*device);
    const struct {
        u32 function, size;
        HRESULT result;
    } cases[] = {{2, 312, S_OK},
                 {2, 311, E_OUTOFMEMORY},
                 {18, 48, S_OK},
                 {20002, 56, S_OK},
                 {20002, 55, E_OUTOFMEMORY},
                 {5, 4096, E_OUTOFMEMORY},
                 {10021, 4096, E_OUTOFMEMORY},
                 {9, 4096, E_INVALIDARG},
                 {1, 4096, E_INVALIDARG}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.function);
        EXPECT_EQ(request.Send(test.function, "RESCEXTNFUNC", test.size), test.result);
    }
    EXPECT_EQ(request.Send(2, "CAPSEXTNFUNC", 4096), Unanswered);
}

TEST_F(ExtensionRequestTest, TheNextResourceOfTheThreadGetsTheMipCount) {
    RequestBuffer request(*device);
    const ddi::CastableResourceDescription description{DescribeTexture(Format::R8_UNORM, 64, 64)};
    const auto sizeOf = [&] {
        ddi::ResourceAllocationInfo info{};
        device->Call(slot::CheckResourceAllocationInfo, &description, 0u, 0u, 1u, &info);
        return info.size;
    };
    const u64 plainSize = sizeOf();
    EXPECT_EQ(request.AskForMips(5), S_OK);
    EXPECT_GT(sizeOf(), plainSize) << "a size query keeps the request";
    std::thread([&] { EXPECT_EQ(MipsOfNextResource(), 1u); }).join();
    sim::ChoosePasses({.antiAliases = true});
    const sim::Adapter other(runtime);
    const sim::Device withPasses(other);  // its passes create resources, which must not use up the request
    EXPECT_EQ(MipsOfNextResource(), 5u);
    EXPECT_EQ(MipsOfNextResource(), 1u);

    EXPECT_EQ(request.AskForMips(5), S_OK);
    EXPECT_EQ(request.Send(ExtensionFunction::Queue, "RESCEXTNFUNC", 48), S_OK);
    EXPECT_EQ(MipsOfNextResource(), 1u) << "a new request replaces the one before";
}

TEST_F(ExtensionRequestTest, TheNextQueueOfTheThreadIsMarked) {
    RequestBuffer request(*device);
    const sim::CommandAllocator allocator(*device);
    const sim::CommandPool pool(*device, allocator);
    const sim::CommandList list(*device, pool);
    list.WriteImmediate(0, 0);  // writes nothing to memory, but the list has something to run
    list.Close();
    // The flags of the batch that sets a new queue's state, and of one with the list.
    const auto flagsOfBatches = [&] {
        runtime.ClearLog();
        const sim::CommandQueue queue(*device);
        queue.Execute({&list});
        std::vector<u32> flags;
        for (const auto& data : runtime.PrivateData("Submit"))
            flags.push_back(base::Load<u32>(data.data(), 8));
        return flags;
    };
    for (const u32 function : {ExtensionFunction::Queue, ExtensionFunction::Queue2}) {
        request.Write<u32>(40, 255);
        EXPECT_EQ(request.Send(function, "RESCEXTNFUNC", 48), S_OK);
        EXPECT_THAT(flagsOfBatches(), testing::ElementsAre(4, 0x804));
        EXPECT_THAT(flagsOfBatches(), testing::ElementsAre(4, 4));
    }
}

TEST(ExtensionPagesTest, ReadersStayInsideThePages) {
    const auto pages = std::make_shared<ExtensionPages>(100);
    base::Store<u32>(pages->Data(), 4092, 7);
    const ExtensionRequest request(pages, ExtensionFunction::Queue);
    EXPECT_EQ(request.Read<u32>(4092), 7u);
    const std::pair<u64, u64> outside[] = {{4093, 4}, {4097, 0}, {~u64{0}, 2}, {0, ~u64{0}}};
    for (const auto& [offset, size] : outside)
        EXPECT_EQ(Guard([&] { request.Bytes(offset, size); }), E_INVALIDARG);
}

using ExtensionRequestThreadsTest = ExtensionRequestTest;

TEST_F(ExtensionRequestThreadsTest, APendingRequestOutlivesItsHeap) {
    auto request = std::make_unique<RequestBuffer>(*device);
    ASSERT_EQ(request->AskForMips(4), S_OK);
    std::thread([&] { request.reset(); }).join();
    EXPECT_EQ(MipsOfNextResource(), 4u);

    request = std::make_unique<RequestBuffer>(*device);
    ASSERT_EQ(request->AskForMips(4), S_OK);
    request.reset();
    EXPECT_EQ(MipsOfNextResource(), 1u) << "unless its own thread destroys the heap";
}

}  // namespace
}  // namespace BRIVO
