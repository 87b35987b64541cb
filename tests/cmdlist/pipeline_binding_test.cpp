#include <optional>

#include "cmdlist/binding_tables.h"
#include "sim/application.h"
#include "sim/testing.h"

namespace {

using BRIVO::BufferKind;
using testing::ElementsAre;
using testing::IsEmpty;

// What entries that draw, copy and clear have in common, called as they call it.
class PipelineBinding : public testing::Test {
  protected:
    void StartOn(const sim::FrontEnd& frontEnd) {
        app.emplace(runtime, frontEnd);
        list.emplace(app->device, app->pool);
    }
    BRIVO::CommandList& Object() { return BRIVO::ObjectFromHandle<BRIVO::CommandList>(list->Handle()); }
    // The commands of one kind that the GPU ran.
    std::vector<sim::KeptCommand> Run(std::string_view name) {
        runtime.kernel.gpu.Forget();
        list->Close();
        EXPECT_THAT(list->TakeErrors(), IsEmpty());
        EXPECT_THAT(app->Execute({&*list}), IsEmpty());
        EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
        std::vector<sim::KeptCommand> commands = runtime.kernel.gpu.commands;
        std::erase_if(commands, [&](const auto& command) { return command->Name() != name; });
        return commands;
    }

    sim::Machine machine;
    sim::Runtime runtime;
    std::optional<sim::Application> app;
    std::optional<sim::CommandList> list;
};

TEST_F(PipelineBinding, FollowsTheSortOfWork) {
    StartOn({});
    for (const BufferKind kind :
         {BufferKind::BuiltIn, BufferKind::Graphics, BufferKind::MachineLearning, BufferKind::BuiltIn})
        Object().SwitchCommandBuffer(kind);
    std::vector<u32> pipelines;
    for (const auto& command : Run("CmdPipelineSelect")) pipelines.push_back((*command)[0] & 3);
    EXPECT_THAT(pipelines, ElementsAre(2, 0));

    list->Reset(app->pool);
    Object().SwitchCommandBuffer(BufferKind::BuiltIn);
    const auto shares = Run("CmdStageDataVS");
    ASSERT_EQ(shares.size(), 1u);
    EXPECT_EQ((*shares[0])[1], 0x08000000u | 352);
}

// A table that does not fit is in another place, and the GPU is told.
TEST_F(PipelineBinding, TellsWhereBindingTablesAre) {
    for (const bool isShort : {false, true}) {
        SCOPED_TRACE(isShort);
        StartOn(sim::FrontEnd().SetBit(940, 30, isShort));
        std::vector<u64> places;
        for (int i = 0; i < 3; ++i) {
            const BRIVO::CommandSpace table = BRIVO::ReserveSurfaceStates(Object(), 5000, 1);
            places.push_back(table.gpuAddress - table.offset);
        }
        places.erase(std::unique(places.begin(), places.end()), places.end());
        EXPECT_GT(places.size(), 1u);

        std::vector<u64> bases;
        for (const auto& command : Run("CmdStateBases")) {
            EXPECT_EQ(command->dwords.size(), isShort ? 16u : 19u);
            bases.push_back(command->Address(4) & ~u64{0xFFF});
        }
        EXPECT_EQ(bases, places);
        list.reset();
    }
}

}  // namespace
