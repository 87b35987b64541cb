#pragma once

#include "gpu/commands/compute.h"
#include "sim/modules/compiler_control.h"
#include "sim/pipelines.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace state_test {

using ddi::RootParameter;
using Bytes = std::vector<u8>;

// The root parameters of `Signature`, in their order.
enum Parameter : u32 { Constants, Views, Samplers, ConstantBuffer, Texture, EmptyTable };

inline constexpr ddi::DescriptorRange Ranges[] = {
    {ddi::DescriptorRangeType::ShaderResources, 4, 0, 0, 0, 0},
    {ddi::DescriptorRangeType::Samplers, 2, 0, 0, 0, 0},
};
inline const RootParameter Parameters[] = {
    {.type = RootParameter::Constants, .use = {0, 0, 3}, .visibility = 0},
    {.type = RootParameter::DescriptorTable, .table = {1, &Ranges[0]}, .visibility = 0},
    {.type = RootParameter::DescriptorTable, .table = {1, &Ranges[1]}, .visibility = 0},
    {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0}, .visibility = 0},
    {.type = RootParameter::ShaderResourceView, .use = {4, 0, 0}, .visibility = 0},
    {.type = RootParameter::DescriptorTable, .table = {}, .visibility = 0},
};
inline const ddi::RootSignatureDescription Signature{std::size(Parameters), Parameters, 0, nullptr, 0};

using sim::ProvideShaderCache;

// Records what an application binds and dispatches.
class Recorder {
  public:
    explicit Recorder(const sim::Application& app) : Recorder(app.device, app.pool) {}
    Recorder(const sim::Device& device, const sim::CommandPool& pool,
             ddi::CommandListType type = ddi::CommandListType::Commands)
        : list_(device, pool, type) {}

    const sim::CommandList& List() const { return list_; }

    void SetPipeline(const sim::PipelineState& pipeline) const {
        list_.Call(slot::SetPipelineState, pipeline.Handle());
    }
    void SetSignature(const sim::RootSignature& signature) const {
        list_.Call(slot::SetComputeRootSignature, signature.Handle());
    }
    void SetHeaps(std::initializer_list<const sim::DescriptorHeap*> heaps) const {
        std::vector<BRIVO::HandleRecord*> handles;
        for (const auto* heap : heaps) handles.push_back(heap->Handle());
        list_.Call(slot::SetDescriptorHeaps, static_cast<u32>(handles.size()), handles.data());
    }
    void SetTable(u32 parameter, u64 firstDescriptor) const {
        list_.Call(slot::SetComputeRootDescriptorTable, parameter, firstDescriptor);
    }
    void SetConstant(u32 value, u32 offset = 0) const {
        list_.Call(slot::SetComputeRoot32BitConstant, Constants, value, offset);
    }
    void SetView(slot::RootViewSlot slot, u32 parameter, u64 address) const {
        list_.Call(slot, parameter, address);
    }
    void Dispatch(u32 x = 1, u32 y = 1, u32 z = 1) const { list_.Call(slot::Dispatch, x, y, z); }

  private:
    sim::CommandList list_;
};

// An application that dispatches, and access to what the GPU was given.
class PipelineTest : public sim::ApplicationTest {
  protected:
    const std::vector<sim::Dispatch>& Run(const Recorder& recorder) {
        return ApplicationTest::Run(recorder.List()).dispatches;
    }

    sim::KernelMark KernelOf(const sim::Dispatch& dispatch) {
        return Load<sim::KernelMark>(dispatch.bases.instructions +
                                     dispatch.OfKernel(BRIVO::KernelDescriptor::Code));
    }
    u32 ConstantOf(const sim::Dispatch& dispatch, u32 offset = 0) {
        return Load<u32>(dispatch.indirectData + offset);
    }
};

}  // namespace state_test
