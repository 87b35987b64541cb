#pragma once

#include <random>

#include "tests/fixture.h"
#include "tests/scene.h"

// The tests compare indirect calls with the same work in direct calls.

namespace indirect_test {

using Argument = ddi::IndirectArgument;
using Arguments = std::vector<Argument>;
using Record = std::vector<u32>;
using sim::SceneArguments;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

inline constexpr Argument Draw{Argument::Draw}, DrawIndexed{Argument::DrawIndexed},
    Dispatch{Argument::Dispatch};
inline constexpr Argument TwoConstants{Argument::Constants, SceneArguments::Constants, 1, 2};
inline constexpr Argument ConstantView{Argument::ConstantBufferView, SceneArguments::ConstantView};
inline constexpr Argument IndexBuffer{Argument::IndexBufferView};
constexpr Argument VertexBuffer(u32 slot) {
    return {Argument::VertexBufferView, slot};
}

// The inputs of one of the application's dispatches.
struct SeenDispatch {
    std::array<u32, 3> groups;
    std::array<u32, 8> descriptor;
    std::array<u32, 3> threads;
    std::vector<u8> constants;

    bool operator==(const SeenDispatch&) const = default;
};

struct Work {
    std::vector<sim::Draw> draws;
    std::vector<SeenDispatch> dispatches;
    std::size_t patchKernels = 0;
};
Work WorkOfLastRun(sim::Runtime& runtime);
void ExpectSame(const Work& work, const Work& expected);

// A scene, a compute pipeline state, and a command signature with buffers for its argument records.
class Stage {
  public:
    static constexpr u64 ArgumentOffset = 36, CountOffset = 8;

    Stage(const sim::Application& app, const Arguments& arguments, u32 padding = 0,
          const sim::GraphicsDescription& description = sim::Scene::Description());

    bool Dispatches() const { return arguments_.back().type == Argument::Dispatch; }
    // Makes random records, different ones each time, and writes them to the buffer.
    std::vector<Record> MakeRecords(u32 count);
    void SetCount(u32 count) const;

    // Binds all state, with root arguments that are not 0.
    void Bind(const sim::CommandList& list) const;
    void CallIndirectly(const sim::CommandList& list, u32 maximum, bool isCounted) const;
    // Leaves the state as `Bind` does.
    void CallDirectly(const sim::CommandList& list, std::span<const Record> records) const;
    // Records one draw or dispatch that shows the current state.
    void Probe(const sim::CommandList& list) const;

    const sim::Scene scene;
    const sim::GraphicsPipeline graphics;
    const sim::Shader shader;
    const sim::PipelineState compute;
    const sim::Resource argumentBuffer, countBuffer;

  private:
    void AppendValues(Record& record, const Argument& argument);
    const u32* CallDirectly(const sim::CommandList& list, const Argument& argument, const u32* values) const;

    const sim::Application& app_;
    const Arguments arguments_;
    std::mt19937 random_{1};
    const u32 stride_;

  public:
    const sim::CommandSignature signature;
};

class IndirectTest : public sim::ApplicationTest {
  protected:
    Work RunWork(const sim::CommandList& list) {
        Run(list);
        return WorkOfLastRun(runtime);
    }
    // Runs the records as direct calls, followed by a probe.
    Work DirectWork(const Stage& stage, std::span<const Record> records);
};

}  // namespace indirect_test
