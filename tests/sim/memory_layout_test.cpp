#include <gtest/gtest.h>

#include "sim/front_end.h"
#include "sim/machine.h"
#include "sim/modules/memory_layout_control.h"

namespace {

using namespace siblings;

// An adapter's client of the memory-layout module, made from what the simulated front end hands over.
class MemoryLayoutTest : public testing::Test {
  protected:
    void SetUp() override { Open(); }

    void TearDown() override {
        Close();
        EXPECT_EQ(control.alive.Total(), 0);
        control.Reset();
    }

    void Open() {
        InitializeSkmArguments arguments{};
        std::memcpy(arguments.platform, &frontEnd.Block().platform, sizeof arguments.platform);
        arguments.features = reinterpret_cast<const u8*>(&frontEnd.Block()) + 568;
        const auto module = platform::Module::Load("qrdskm64.dll");
        ASSERT_EQ(module.Entry<InitializeSkmEntry>("InitializeSkm")(&arguments, &client), S_OK);
    }

    void Close() {
        if (client == nullptr) return;
        const auto module = platform::Module::Load("qrdskm64.dll");
        module.Entry<SkmAdapterDestroyEntry>("SkmAdapterDestroy")(&client);
        client = nullptr;
    }

    sim::Machine machine;
    sim::MemoryLayoutControl& control = sim::MemoryLayout();
    sim::FrontEnd frontEnd;
    SkmClient* client = nullptr;
};

TEST_F(MemoryLayoutTest, BuffersTakeWholePages) {
    const SkmLayoutDescription description{
        .resourceType = 6, .format = 325, .width = 4097, .height = 1, .depth = 1, .arraySize = 1};
    SkmResourceInfo* buffer = client->operations->CreateLayout(client, &description);
    ASSERT_NE(buffer, nullptr);
    EXPECT_EQ(buffer->mainSize, 8192u);
    EXPECT_EQ(control.alive.layouts, 1);
    client->operations->DestroyLayout(client, buffer);
}

}  // namespace
