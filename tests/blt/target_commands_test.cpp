#include <sstream>

#include "sim/slots.h"
#include "tests/blt/model_test.h"
#include "tests/model_targets.h"
#include "tests/target_views.h"

namespace sim {
namespace {

using ddi::ClearFlags;
using State = ddi::ResourceState;

// Pixels don't show whether the GPU's caches were flushed, so the tests compare the flushes and their order.
class TargetCommands : public ModelTest {
  protected:
    // Describes a recording as text: the flags of flushes, draws, and operations on the hierarchical depth.
    // Parentheses enclose what statistics do not count.
    std::string Outline(const std::function<void(const CommandList&)>& record) {
        const CommandList list = NewList();
        record(list);
        std::ostringstream text;
        for (const KeptCommand& command : Run(list).commands) {
            const std::string_view name = command->Name();
            if (name == "CmdStageDataGS") text.str({});
            if (name == "CmdPipeFlush") text << std::hex << (*command)[1] << ' ';
            if (name == "CmdDrawPrimitive") text << "draw ";
            if (name == "CmdHierDepthOperation") text << "operation ";
            if (name == "CmdVertexFetchStatistics") text << ((*command)[0] % 2 == 0 ? "( " : ") ");
        }
        return text.str();
    }
};

TEST_F(TargetCommands, HaveTheExpectedFlushes) {
    ModelResource& target = NewTexture({Format::R16G16_UNORM, 16, 16, 1, 1, 0, ResourceFlags::RenderTarget});
    ModelResource& samples =
        NewTexture({Format::R16G16_UNORM, 16, 16, 1, 1, 0, ResourceFlags::RenderTarget, 2});
    ModelResource& depth = NewTexture({Format::D32_FLOAT, 16, 16, 1, 1, 0, ResourceFlags::DepthStencil});
    const Device& device = app->device;
    const std::vector<ddi::Rect> all{{0, 0, 16, 16}}, part{{0, 0, 1, 1}};
    const std::pair<std::function<void(const CommandList&)>, const char*> cases[] = {
        {[&](auto& list) { ClearTarget(device, list, {target.resource}, {}, part); },
         "1101000 ( draw ) 105000 "},
        {[&](auto& list) { ClearTarget(device, list, {target.resource}, {}); }, "( draw 1101000 ) 105021 "},
        {[&](auto& list) { Transition(list, target.resource, State::RenderTarget, State::Common); },
         "105021 1101000 ( 1000000 4010 draw 1101000 ) 105021 "},
        {[&](auto& list) { ResolveSamples(list, {target, 0, samples, 0, Format::R16G16_UNORM}); },
         "c0c 10 105021 ( 1000000 4010 draw ) c0c 10 105021 "},
        {[&](auto& list) { ClearDepth(device, list, {depth.resource}, ClearFlags::Depth, 0, 0); },
         "1104001 ( 1000000 4010 draw ) "},
        {[&](auto& list) { ClearDepth(device, list, {depth.resource}, ClearFlags::Depth, 1, 0); },
         "1104001 operation 1004000 operation "},
        {[&](auto& list) { ClearDepth(device, list, {depth.resource}, ClearFlags::Depth, 1, 0, all); },
         "1104001 operation 1004000 operation 1002001 "},
        {[&](auto& list) { list.Call(slot::DiscardResource, depth.Handle(), nullptr); },
         "operation 1004000 operation "},
    };
    for (const auto& [record, outline] : cases) EXPECT_EQ(Outline(record), outline);
}

}  // namespace
}  // namespace sim
