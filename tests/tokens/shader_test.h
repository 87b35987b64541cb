#pragma once

#include "sim/slots.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/shader_check.h"
#include "tokens/shader.h"

namespace tokens {

// Runs shaders that have the application's buffer at u0, four root constants at b0, and whatever a test binds
// to the other parameters.
class ShaderTest : public sim::ApplicationTest {
  protected:
    using RootParameter = ddi::RootParameter;
    enum Parameter : u32 { Constants, Views, Memory, RootConstantBuffer };

    static constexpr RWByteAddressBuffer Output{0};
    static constexpr ConstantBuffer Input{0, 4};

    // The descriptors of the table `Views`, which begins in the middle of its heap.
    enum Descriptor : u32 { TableStart = 3, T2 = TableStart, T3, U1 = TableStart + 4, U2, B2, HeapSize };
    static constexpr u32 Appended = ~0u;
    static constexpr ddi::DescriptorRange Ranges[] = {
        {.type = ddi::DescriptorRangeType::ShaderResources, .count = 2, .firstRegister = 2},
        {.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 2, .firstRegister = 1, .tableOffset = 4},
        {.type = ddi::DescriptorRangeType::ConstantBuffers,
         .count = 1,
         .firstRegister = 2,
         .tableOffset = Appended},
    };
    static constexpr RootParameter Parameters[] = {
        {.type = RootParameter::Constants, .use = {0, 0, 4}},
        {.type = RootParameter::DescriptorTable, .table = {std::size(Ranges), Ranges}},
        {.type = RootParameter::UnorderedAccessView, .use = {0, 0, 0}},
        {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0}},
    };
    static constexpr u64 RootConstantBufferOffset = 0x8000;  // in the application's buffer

    // Returns the problems that the GPU has reported.
    std::vector<std::string> Dispatch(std::span<const u32> code, std::array<u32, 4> input = {},
                                      std::array<u32, 3> groups = {1, 1, 1}) {
        const sim::ComputePipeline pipeline(app->device, signature, code);
        const sim::CommandList list = NewList();
        views.Bind(list);
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        list.Call(slot::SetPipelineState, pipeline.state.Handle());
        list.Call(slot::SetComputeRoot32BitConstants, Constants, 4, input.data(), 0);
        list.Call(slot::SetComputeRootDescriptorTable, Views, views.GpuHandle(TableStart));
        list.Call(slot::SetComputeRootUnorderedAccessView, Memory, app->buffer.Address());
        list.Call(slot::SetComputeRootConstantBufferView, RootConstantBuffer,
                  app->buffer.Address() + RootConstantBufferOffset);
        list.Call(slot::Dispatch, groups[0], groups[1], groups[2]);
        list.Close();
        EXPECT_THAT(app->Execute({&list}), testing::IsEmpty());
        return runtime.TakeProblems();
    }

    // Checks the shader, and runs it.
    void RunShader(std::span<const u32> code, std::array<u32, 4> input = {},
                   std::array<u32, 3> groups = {1, 1, 1}) {
        EXPECT_TRUE(sim::IsValidShader(code));
        EXPECT_THAT(Dispatch(code, input, groups), testing::IsEmpty());
    }

    std::vector<u32> Results(u32 count) const {
        const u32* first = &app->buffer.At<u32>();
        return {first, first + count};
    }

    const sim::RootSignature signature{app->device, {std::size(Parameters), Parameters}};
    const sim::ViewHeap views{app->device, HeapSize};
};

}  // namespace tokens
