#pragma once

#include "sim/slots.h"
#include "tests/fixture.h"
#include "tests/scene.h"

namespace draw_test {

using sim::DrawInputs;
using sim::SceneArguments;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// A scene that is bound to a list.
class DrawTest : public sim::ApplicationTest {
  protected:
    DrawTest() { Begin(); }

    // Starts anew on another adapter.
    void StartOn(const sim::FrontEnd& frontEnd) {
        End();
        ApplicationTest::StartOn(frontEnd);
        Begin();
    }
    void Begin() {
        scene.emplace(*app);
        list.emplace(app->device, app->pool);
        scene->Bind(*list);
    }
    void End() {
        list.reset();
        pipelines_.clear();
        scene.reset();
    }
    // Starts the next recording after a run.
    void RecordAgain() {
        list->Reset(app->pool);
        scene->Bind(*list);
    }

    // The pipeline state lives as long as the scene.
    const sim::GraphicsPipeline& Make(const sim::GraphicsDescription& description) {
        return pipelines_.emplace_back(app->device, scene->signature, description);
    }
    void Bind(const sim::PipelineState& pipeline) { list->Call(slot::SetPipelineState, pipeline.Handle()); }
    void SetConstant(u32 value) {
        list->Call(slot::SetGraphicsRoot32BitConstant, SceneArguments::Constants, value, 0);
    }
    void Draw() { list->Call(slot::DrawInstanced, 3, 1, 0, 0); }
    const std::vector<sim::Draw>& RunDraws() { return Run(*list).draws; }

    // The names of the last run's commands between a draw and the one before it, without jumps.
    std::vector<std::string> CommandsBefore(std::size_t draw) const {
        std::vector<std::string> names;
        std::size_t number = 0;
        for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
            if (command->Name() == "CmdDrawPrimitive") {
                ++number;
            } else if (number == draw && command->Name() != "CmdBatchJump") {
                names.emplace_back(command->Name());
            }
        }
        return names;
    }

    std::optional<sim::Scene> scene;

  private:
    std::deque<sim::GraphicsPipeline> pipelines_;

  protected:
    std::optional<sim::CommandList> list;
};

}  // namespace draw_test
