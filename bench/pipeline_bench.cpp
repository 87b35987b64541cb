#include <algorithm>
#include <deque>
#include <optional>
#include <random>

#include "bench/bench.h"
#include "shader/program_cache.h"
#include "sim/application.h"
#include "sim/machine.h"
#include "sim/pipelines.h"

namespace {

using bench::Subject;
using BRIVO::HandleRecord;

constexpr ddi::RootSignatureDescription Signature{};

// A device of an application that has run before: the runtime's cache has the programs of all its shaders.
struct WarmDevice {
    explicit WarmDevice(const sim::Adapter& adapter) : device(adapter) {
        sim::Runtime& runtime = device.GetRuntime();
        device.Call(slot::SetDeviceOptionData, 10, &runtime.shaderCacheCallbacks, 16);
    }
    ~WarmDevice() { DestroyPipelines(); }

    // Makes shaders for as many pipeline states.
    void Prepare(std::size_t count, u32 firstCode) {
        shaders.clear();
        for (u32 i = 0; i < count; ++i) shaders.emplace_back(device, signature, std::vector{firstCode + i});
        pipelines.resize(count);
    }
    void DestroyPipelines() {
        for (HandleRecord& pipeline : pipelines) device.Call(slot::DestroyPipelineState, &pipeline);
    }
    void CreatePipelines() {
        const auto create = device.Entry(slot::CreatePipelineState).function;
        ddi::PipelineStateDescription description{.rootSignature = signature.Handle()};
        for (std::size_t i = 0; i < pipelines.size(); ++i) {
            description.computeShader = shaders[i].Handle();
            create(device.Handle(), &description, &pipelines[i], 0);
        }
    }

    sim::Device device;
    sim::RootSignature signature{device, Signature};
    std::deque<sim::Shader> shaders;
    std::vector<HandleRecord> pipelines;
};

struct Host {
    sim::Machine machine;
    sim::Runtime runtime;
    std::optional<sim::Adapter> adapter;
    std::optional<WarmDevice> device;

    // A new device with `count` shaders, whose programs the cache has. Its memory was in use before.
    void Start(std::size_t count) {
        constexpr u32 OtherCode = 1 << 30;
        device.reset();
        if (runtime.shaderCache.size() < count) {
            WarmDevice before(*adapter);
            before.Prepare(count, 0);
            before.CreatePipelines();
        }
        device.emplace(*adapter);
        device->Prepare(count, OtherCode);
        device->CreatePipelines();
        device->DestroyPipelines();
        device->Prepare(count, 0);
    }
    Host() {
        runtime.keepsLog = false;
        adapter.emplace(runtime);
    }
};

Subject CreateWarmPipelines() {
    auto host = std::make_shared<Host>();
    return {.run = [=](std::size_t) { host->device->CreatePipelines(); },
            .prepare = [=](std::size_t n) { host->Start(n); }};
}

// The same programs come out of the cache, and no more is made of them.
Subject LoadTheSamePrograms() {
    struct Loader : Host {
        std::vector<u64> keys;
        std::vector<BRIVO::Program<siblings::CompiledCsProgram>> programs;
    };
    auto loader = std::make_shared<Loader>();
    return {.run =
                [=](std::size_t) {
                    BRIVO::ProgramCache cache(loader->device->device.RuntimeHandle(),
                                              ddi::DdiVersion::Of(ddi::Interface80), false);
                    cache.SetCallbacks(&loader->runtime.shaderCacheCallbacks);
                    for (const u64 key : loader->keys)
                        loader->programs.push_back(
                            *cache.LoadProgramFromShaderCache<siblings::CompiledCsProgram>(0, key).program);
                },
            .prepare =
                [=](std::size_t n) {
                    loader->programs.clear();
                    loader->programs.reserve(n);
                    loader->Start(n);
                    loader->keys.clear();
                    for (const auto& [key, value] : loader->runtime.shaderCache)
                        loader->keys.push_back(base::Load<u64>(key.data()));
                    std::ranges::shuffle(loader->keys, std::minstd_rand{});  // nobody asks in their order
                    loader->keys.resize(n);
                }};
}

BENCHMARK_AGAINST_FLOOR("pipeline.warm", CreateWarmPipelines, LoadTheSamePrograms, bench::AtMost{2});

}  // namespace
