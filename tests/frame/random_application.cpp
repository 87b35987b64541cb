#include "tests/frame/random_application.h"

#include "sim/slots.h"
#include "tests/aliased_textures.h"
#include "tests/shader_copies.h"
#include "tests/surface_draws.h"
#include "tokens/shader.h"

namespace frame_test {

namespace {

constexpr ddi::RootParameter AdderParameters[] = {
    {.type = ddi::RootParameter::Constants, .use = {0, 0, 2}},
    {.type = ddi::RootParameter::UnorderedAccessView, .use = {0, 0, 0}}};

void AdderShader() {
    using namespace tokens;
    constexpr ConstantBuffer Constants{0, 2};
    constexpr RWByteAddressBuffer Buffer{0};
    NumThreads(1, 1, 1);
    const Uint offset = (Constants.Get(0) + DispatchThreadId().X()) << 2;
    Buffer.Store(offset, Buffer.Load(offset) + Constants.Get(1));
}

u64 NewestEngine(const sim::Runtime& runtime) {
    const auto queues = runtime.ArgumentsOf<ddi::CreateHardwareQueueArguments>("CreateHardwareQueue");
    if (!queues.empty()) return queues.back().queue;
    return runtime.ArgumentsOf<ddi::CreateContextArguments>("CreateContext").back().context;
}

}  // namespace

FencedQueue::FencedQueue(const sim::Device& device)
    : CommandQueue(device), kernel_(device.GetRuntime().kernel), engine_(NewestEngine(device.GetRuntime())) {}

void FencedQueue::Wait(u32 fence, u64 value) const {
    const ddi::WaitFromGpuArguments wait{engine_, 1, &fence, &value};
    const std::lock_guard lock(kernel_.mutex);
    kernel_.WaitFromGpu(&wait);
}

void FencedQueue::Signal(u32 fence, u64 value) const {
    const ddi::SignalFromGpuArguments signal = sim::SignalOf(fence, engine_, value);
    const std::lock_guard lock(kernel_.mutex);
    kernel_.SignalFromGpu(&signal);
}

SharedResources::SharedResources(const sim::Application& app, u32 seed, bool hasMultisampling)
    : kernel_(app.runtime.kernel), transfers_(app, seed, 1, hasMultisampling) {
    sim::AddTargetOperations(transfers_);
    sim::AddShaderCopies(transfers_);
    sim::AddAliasedTextures(transfers_);
    sim::AddSurfaceDraws(transfers_);
    ddi::CreateFenceArguments creation{.type = ddi::CreateFenceArguments::MonitoredFence};
    const std::lock_guard lock(kernel_.mutex);
    kernel_.CreateFence(&creation);
    fence_ = creation.fence;
}

SharedResources::~SharedResources() {
    const ddi::DestroyFenceArguments destruction{fence_};
    const std::lock_guard lock(kernel_.mutex);
    kernel_.DestroyFence(&destruction);
}

void SharedResources::TakeTurn(u32 turn, const std::function<void(sim::RandomTransfers&)>& record) {
    std::unique_lock lock(mutex_);
    turnIsOver_.wait(lock, [&] { return recordedTurns_ == turn; });
    record(transfers_);
    ++recordedTurns_;
    turnIsOver_.notify_all();
}

void SharedResources::Execute(u32 turn, const FencedQueue& queue,
                              const std::function<void()>& execute) const {
    queue.Wait(fence_, turn);
    execute();
    queue.Signal(fence_, turn + 1);
}

Adder::Adder(const sim::Device& device)
    : signature(device, {std::size(AdderParameters), AdderParameters}),
      pipeline(device, signature, tokens::CodeOf<AdderShader>()),
      ofGroups(device, sizeof(Arguments::groups), {{ddi::IndirectArgument::Dispatch}}),
      ofArguments(device, sizeof(Arguments),
                  {{ddi::IndirectArgument::Constants, Constants, 0, 2}, {ddi::IndirectArgument::Dispatch}},
                  &signature) {}

void Adder::Bind(const sim::CommandList& list, u64 buffer, const Arguments& arguments) const {
    const u32 constants[] = {arguments.firstDword, arguments.amount};
    list.Call(slot::SetComputeRootSignature, signature.Handle());
    list.Call(slot::SetPipelineState, pipeline.state.Handle());
    list.Call(slot::SetComputeRootUnorderedAccessView, Buffer, buffer);
    list.Call(slot::SetComputeRoot32BitConstants, Constants, 2, constants, 0);
}

void Adder::AddInModel(std::span<u8> buffer, const Arguments& arguments) {
    for (u32 i = 0; i < arguments.groups[0]; ++i) {
        const u32 offset = (arguments.firstDword + i) * sizeof(u32);
        base::Store<u32>(buffer.data(), offset, base::Load<u32>(buffer.data(), offset) + arguments.amount);
    }
}

}  // namespace frame_test
