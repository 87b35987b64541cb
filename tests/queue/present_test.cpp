#include "cmdlist/command_list.h"
#include "sim/passed_record.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

// The driver's part of a present: what it tells the runtime, which presents by itself.

namespace {

using sim::Switch;
using testing::ElementsAre;
using testing::IsEmpty;

class Presents : public sim::ApplicationTest {
  protected:
    Presents()
        : ApplicationTest(sim::FrontEnd().With(Switch::HardwareQueues).With(Switch::ResolvesAtPresent)) {}

    u32 AllocationOf(const sim::Resource& resource) const {
        return app->device.Call(slot::CheckResourceAllocationHandle, resource.Handle());
    }

    // A resolve is the only GPU work that a present can add. It needs a compressed texture.
    const ddi::ResourceDescription compressed =
        sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 64, 64, ddi::ResourceFlags::RenderTarget);
    const sim::Resource first{app->device, compressed}, last{app->device, compressed};
    const sim::Resource destination{app->device, compressed};
    const ddi::PresentSource sources[2] = {{first.Handle()}, {last.Handle()}};
    const ddi::PresentDescription description{sources, 2, destination.Handle()};
    const sim::CommandList list = NewList();
};

TEST_F(Presents, NameTheLastSourceTheDestinationAndTheQueue) {
    auto output = sim::Unwritten<ddi::PresentOutput>();
    auto contexts = sim::Unwritten<ddi::PresentContexts>();
    auto queues = sim::Unwritten<ddi::PresentHardwareQueues>();
    list.Call(slot::Present, app->queue.Handle(), &description, &output, &contexts, &queues);
    list.Call(slot::Blt, nullptr);  // the runtime blts by itself, too
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
    EXPECT_EQ(output.sourceAllocations[0], AllocationOf(last));
    EXPECT_EQ(output.destinationAllocations[0], AllocationOf(destination));
    EXPECT_EQ(output.addedGpuWork, 1u);
    EXPECT_NE(contexts.context, 0u);
    EXPECT_EQ(contexts.furtherContextCount, 0u);
    EXPECT_EQ(queues.count, 1u);
    EXPECT_NE(queues.queues[0], 0u);
    EXPECT_NE(queues.queues[0], contexts.context);
}

TEST_F(Presents, FillExactlyTheRecordOfAnOlderInterface) {
    ddi::PresentOutput output{};
    ddi::PresentContexts contexts{};
    list.Call(slot::Present, app->queue.Handle(), &description, &output, &contexts, nullptr);
    for (const auto& [interface, size] : {std::pair(ddi::Interface10, 1056u), {ddi::Interface40, 1064u}}) {
        alignas(8) std::array<u8, 1072> bytes, expected;
        bytes.fill(0xEE), expected.fill(0xEE);
        std::fill_n(expected.begin(), size, 0);
        base::Store<u32>(&expected, 0, AllocationOf(last));
        base::Store<u32>(&expected, 4, AllocationOf(destination));
        base::Store<u64>(&expected, 8, contexts.context);
        base::Store<u32>(&expected, 1048, 1);
        sim::Device(app->adapter, ddi::DdiVersion::Of(interface))
            .Entry(slot::OlderPresent)(list.Handle(), app->queue.Handle(), &description, &bytes);
        EXPECT_EQ(bytes, expected);
    }
}

TEST_F(Presents, NeedAQueueAndAnOutput) {
    ddi::PresentOutput output{};
    list.Call(slot::Present, app->queue.Handle(), &description, nullptr, nullptr, nullptr);
    list.Call(slot::Present, nullptr, &description, &output, nullptr, nullptr);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG, E_INVALIDARG));
}

TEST_F(Presents, CountTheFramesInWhichListsBegin) {
    const auto frameOf = [](const sim::CommandList& begun) {
        return BRIVO::ObjectFromHandle<BRIVO::CommandList>(begun.Handle()).state.frameNumber;
    };
    ddi::PresentOutput output{};
    list.Call(slot::Present, app->queue.Handle(), &description, &output, nullptr, nullptr);
    EXPECT_EQ(frameOf(list), 0u);
    EXPECT_EQ(frameOf(NewList()), 1u);
}

}  // namespace
