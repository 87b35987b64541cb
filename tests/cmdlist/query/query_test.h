#pragma once

#include "sim/query_heap.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/scene.h"

namespace query_test {

using HeapType = ddi::QueryHeapType;
using Query = ddi::QueryType;
using Values = std::vector<u64>;

// A buffer of 64-bit values.
class ValueBuffer : public sim::Resource {
  public:
    static constexpr u64 Untouched = 0xDEAD'BEEF'DEAD'BEEF;

    ValueBuffer(const sim::Device& device, const Values& values)
        : Resource(device, sim::DescribeBuffer(values.size() * sizeof(u64))), runtime_(device.GetRuntime()) {
        if (Result() == S_OK) runtime_.kernel.Write(GpuAddress(), values.data(), Description().width);
    }
    static ValueBuffer For(const sim::Device& device, std::size_t count) {
        return {device, Values(count, Untouched)};
    }

    Values Read() const {
        Values values(Description().width / sizeof(u64));
        runtime_.kernel.Read(GpuAddress(), values.data(), Description().width);
        return values;
    }

  private:
    sim::Runtime& runtime_;
};

// All objects that draws and dispatches need.
struct Work {
    explicit Work(const sim::Application& app)
        : scene(app),
          shader(app.device, scene.signature, {1}),
          compute(app.device, scene.signature, shader) {}

    void Draw(const sim::CommandList& list, u32 triangles,
              const sim::GraphicsPipeline* pipeline = nullptr) const {
        scene.Bind(list);
        if (pipeline != nullptr) list.Call(slot::SetPipelineState, pipeline->Handle());
        list.Call(slot::DrawInstanced, 3 * triangles, 1, 0, 0);
    }
    void Dispatch(const sim::CommandList& list, u32 groups) const {
        list.Call(slot::SetComputeRootSignature, scene.signature.Handle());
        list.Call(slot::SetPipelineState, compute.Handle());
        list.Call(slot::Dispatch, groups, 1, 1);
    }

    const sim::Scene scene;
    const sim::Shader shader;
    const sim::PipelineState compute;
};

inline void Resolve(const sim::CommandList& list, const sim::QueryHeap& heap, Query type, u32 first,
                    u32 count, const sim::Resource& results, u64 firstValue = 0) {
    list.Call(slot::ResolveQueryData, heap.Handle(), type, first, count, results.Handle(),
              firstValue * sizeof(u64));
}

}  // namespace query_test
