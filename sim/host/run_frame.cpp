#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "gpu/commands/compute.h"
#include "sim/buffer.h"
#include "sim/command_list.h"
#include "sim/machine.h"
#include "sim/modules/compiler_control.h"
#include "sim/pipelines.h"

// Opens the driver in the simulator, shows what its adapter offers, and has a command list executed.

namespace {

HRESULT Ask(const sim::Adapter& adapter, u32 type, void* answer, u32 size) {
    const ddi::GetCapsArguments question{.type = type, .data = answer, .dataSize = size};
    return adapter.Call(&ddi::AdapterTable::GetCaps, &question);
}

void PrintGpu(const ddi::PlatformDescription& gpu) {
    std::printf("GPU            platform %u, device 0x%04X, revision %u\n", u32{gpu.platformCode},
                u32{gpu.deviceId}, u32{gpu.revisionId});
}

void PrintInterfaces(const sim::Adapter& adapter) {
    std::printf("interfaces     ");
    u32 last = 0;
    for (const ddi::DdiVersion version : adapter.SupportedVersions()) {
        if (version.Interface() != last) std::printf("%s%X", last == 0 ? "" : ", ", version.Interface());
        last = version.Interface();
    }
    std::puts("");
}

void PrintShaderModels(const sim::Adapter& adapter) {
    struct {
        u32* count;
        u32* models;
    } list{};
    u32 count = 0;
    list.count = &count;
    if (Ask(adapter, 1012, &list, sizeof list) != S_OK) return;
    std::vector<u32> models(count);
    list.models = models.data();
    if (models.empty() || Ask(adapter, 1012, &list, sizeof list) != S_OK) return;
    std::printf("shader models  up to %u.%u\n", models.back() >> 16, models.back() >> 4 & 0xF);
}

void PrintWaves(const sim::Adapter& adapter) {
    u32 options[16]{};
    if (Ask(adapter, 1004, options, sizeof options) != S_OK) return;
    std::printf("waves          %u to %u lanes, %u lanes at once\n", options[6], options[7], options[8]);
}

void PrintVersion(ddi::DdiVersion version) {
    std::printf("interface      %X, build %u\n", version.Interface(), version.Build());
}

void PrintFormats(const sim::Device& device) {
    constexpr u32 LastFormat = static_cast<u32>(ddi::Format::B4G4R4A4_UNORM);
    constexpr u32 NotSupported = 0x80000000;
    const auto checkSupport = device.Entry(slot::CheckFormatSupport);
    const auto checkSamples = device.Entry(slot::CheckMultisampleQualityLevels);
    u32 supported = 0, withSamples = 0;
    for (u32 format = 1; format <= LastFormat; ++format) {
        u32 support = 0, levels = 0;
        checkSupport(device.Handle(), ddi::Format{format}, &support);
        checkSamples(device.Handle(), ddi::Format{format}, 8u, 0u, &levels);
        supported += support != NotSupported;
        withSamples += levels != 0;
    }
    std::printf("formats        %u, of which %u have 8 samples\n", supported, withSamples);
}

void PrintCalls(const sim::Runtime& runtime) {
    std::map<std::string, u32> counts;
    for (const std::string& name : runtime.CallNames()) ++counts[name];
    std::printf("calls          ");
    const char* separator = "";
    for (const auto& [name, count] : counts) {
        std::printf("%s%u %s", separator, count, name.c_str());
        separator = ", ";
    }
    std::puts("");
}

// A shader's kernel with one root constant. In the end the GPU must have found both where the commands say.
struct ComputeWork {
    explicit ComputeWork(const sim::Device& device)
        : signature(device, {.parameterCount = 1, .parameters = &Constant}),
          shader(device, signature, {42}),
          pipeline(device, signature, shader) {}

    void Record(const sim::CommandList& list) const {
        using BRIVO::HandleRecord;
        list.Call(slot::SetPipelineState, pipeline.Handle());
        list.Call(slot::SetComputeRootSignature, signature.Handle());
        list.Call(slot::SetComputeRoot32BitConstant, 0, 7, 0);
        list.Call(slot::Dispatch, 2, 3, 4);
    }
    bool Print(sim::Runtime& runtime) const {
        if (runtime.kernel.gpu.dispatches.size() != 1) return false;
        const sim::Dispatch& dispatch = runtime.kernel.gpu.dispatches[0];
        const u64 code = dispatch.bases.instructions + dispatch.OfKernel(BRIVO::KernelDescriptor::Code);
        const auto kernel = runtime.kernel.Load<sim::KernelMark>(code);
        const u32 constant = runtime.kernel.Load<u32>(dispatch.indirectData);
        std::printf("dispatch       %u x %u x %u groups, kernel of shader %016lX, constant %u\n",
                    dispatch.groups[0], dispatch.groups[1], dispatch.groups[2], kernel.code, constant);
        return kernel.code == shader.CodeHash() && constant == 7;
    }

  private:
    static constexpr ddi::RootParameter Constant{
        .type = ddi::RootParameter::Constants, .use = {0, 0, 1}, .visibility = 0};
    sim::RootSignature signature;
    sim::Shader shader;
    sim::PipelineState pipeline;
};

// Every value that the GPU writes must stand in the buffer afterwards.
bool RunFrame(sim::Runtime& runtime, const sim::Device& device) {
    const sim::Buffer buffer(runtime, 4096);
    const sim::CommandQueue queue(device);
    const sim::CommandAllocator allocator(device);
    const sim::CommandPool pool(device, allocator);
    const ComputeWork work(device);
    const sim::CommandList list(device, pool);
    for (u32 i = 0; i < 3; ++i) list.WriteImmediate(buffer.Address() + 4 * i, 100 + i);
    work.Record(list);
    list.Close();
    runtime.ClearLog();
    runtime.kernel.gpu.Forget();
    queue.Execute({&list});

    PrintCalls(runtime);
    std::puts("GPU");
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        std::printf("  %s\n", sim::Describe(*command).c_str());
    }
    std::printf("buffer         %u %u %u\n", buffer.At<u32>(), buffer.At<u32>(4), buffer.At<u32>(8));
    const bool isWritten = buffer.At<u32>() == 100 && buffer.At<u32>(4) == 101 && buffer.At<u32>(8) == 102;
    return work.Print(runtime) && isWritten;
}

}  // namespace

int main() {
    const sim::Machine machine;
    sim::Runtime runtime;
    sim::FrontEnd frontEnd;
    const sim::Adapter adapter(runtime, frontEnd);
    if (!adapter.IsOpen()) {
        std::printf("The adapter does not open: 0x%08X\n", static_cast<u32>(adapter.Result()));
        return 1;
    }
    std::puts("Adapter");
    PrintGpu(frontEnd.Block().platform);
    PrintInterfaces(adapter);
    PrintShaderModels(adapter);
    PrintWaves(adapter);

    const sim::Device device(adapter);
    if (device.Result() != S_OK) {
        std::printf("No device can be created: 0x%08X\n", static_cast<u32>(device.Result()));
        return 1;
    }
    std::puts("\nDevice");
    PrintVersion(sim::Device::Newest);
    PrintFormats(device);

    std::puts("\nFrame");
    const bool isRight = RunFrame(runtime, device);
    for (const std::string& problem : runtime.TakeProblems())
        std::printf("problem        %s\n", problem.c_str());
    return isRight ? 0 : 1;
}
