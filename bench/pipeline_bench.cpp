#include <algorithm>
#include <deque>
#include <optional>
#include <random>

#include "bench/bench.h"
#include "bench/cached_values.h"
#include "shader/program_checks.h"
#include "sim/application.h"
#include "sim/graphics_pipeline.h"
#include "sim/machine.h"
#include "sim/slots.h"

namespace {

using bench::Subject;
using BRIVO::HandleRecord;

constexpr ddi::RootSignatureDescription Signature{};

constexpr u32 LibrarySize = 10000, LibraryStride = 7919;

// The shaders of the two kinds of pipeline.
struct Compute {
    Compute(const sim::Device& device, const sim::RootSignature& signature, u32 name)
        : shader(device, signature, {name}) {}
    void Describe(ddi::PipelineStateDescription& description) const {
        description.computeShader = shader.Handle();
    }

    sim::Shader shader;
};

struct Graphics {
    Graphics(const sim::Device& device, const sim::RootSignature& signature, u32 name)
        : vertex(device, signature, {name}, slot::CreateVertexShader),
          pixel(device, signature, {name}, slot::CreatePixelShader) {}
    void Describe(ddi::PipelineStateDescription& description) const {
        description.vertexShader = vertex.Handle();
        description.pixelShader = pixel.Handle();
    }

    sim::Shader vertex, pixel;
};

// A device of an application that has run before: the runtime's cache has the programs of all its shaders.
template <class Kind>
struct WarmDevice {
    explicit WarmDevice(const sim::Adapter& adapter) : device(adapter) {
        sim::Runtime& runtime = device.GetRuntime();
        device.Call(slot::SetDeviceOptionData, 10, &runtime.shaderCacheCallbacks, 16);
    }
    ~WarmDevice() { DestroyPipelines(); }

    // Makes the shaders for `count` pipeline states.
    void Prepare(std::size_t count, u32 firstName) {
        shaders.clear();
        for (u32 i = 0; i < count; ++i) shaders.emplace_back(device, signature, firstName + i);
        pipelines.resize(count);
    }
    void DestroyPipelines() {
        for (HandleRecord& pipeline : pipelines) device.Call(slot::DestroyPipelineState, &pipeline);
    }
    // With a library, the pipelines use entries from all over it.
    void CreatePipelines(const HandleRecord* library = nullptr) {
        const auto create = device.Entry(slot::CreatePipelineState).function;
        ddi::PipelineStateDescription description = states.Description();
        for (std::size_t i = 0; i < pipelines.size(); ++i) {
            shaders[i].Describe(description);
            description.library = {library, static_cast<u32>(i * LibraryStride % LibrarySize)};
            create(device.Handle(), &description, &pipelines[i], 0);
        }
    }

    sim::Device device;
    sim::RootSignature signature{device, Signature};
    sim::GraphicsParts states{device, signature, {.vertex = std::nullopt, .pixel = std::nullopt}};
    std::deque<Kind> shaders;
    std::vector<HandleRecord> pipelines;
};

template <class Kind>
struct Host {
    sim::Machine machine;
    sim::Runtime runtime;
    std::optional<sim::Adapter> adapter;
    std::optional<WarmDevice<Kind>> device;
    std::size_t cached = 0;

    // Makes a new device with the shaders of `count` pipelines, whose programs are in the cache. The memory
    // that it needs has been used before.
    void Start(std::size_t count) {
        constexpr u32 OtherName = 1 << 30;
        device.reset();
        if (cached < count) {
            WarmDevice<Kind> before(*adapter);
            before.Prepare(cached = count, 0);
            before.CreatePipelines();
        }
        device.emplace(*adapter);
        device->Prepare(count + count / 16 + 1, OtherName);  // kernels differ in size
        // Twice: the second pass fills the blocks that the first has left half used.
        for (int pass = 0; pass < 2; ++pass) {
            device->CreatePipelines();
            device->DestroyPipelines();
        }
        device->Prepare(count, 0);
    }
    Host() {
        runtime.keepsLog = false;
        adapter.emplace(runtime);
    }
};

// Creates each new number of pipelines once before it is timed, because that makes the heap grow. Its page
// faults would end the search for the number of repetitions too early.
template <class AnyHost, class Create>
Subject Creations(std::shared_ptr<AnyHost> host, Create create) {
    const auto prepare = [=](std::size_t n) {
        if (host->cached < n) {
            host->Start(n);
            create();
        }
        host->Start(n);
    };
    return {.run = [=](std::size_t) { create(); }, .prepare = prepare};
}

template <class Kind>
Subject CreateWarmPipelines() {
    auto host = std::make_shared<Host<Kind>>();
    return Creations(host, [=] { host->device->CreatePipelines(); });
}

// Returns a library that has, for every index, the program that the runtime's cache would have.
template <class Kind>
std::vector<u8> SerializeLibrary(const sim::Adapter& adapter) {
    WarmDevice<Kind> maker(adapter);
    maker.Prepare(LibrarySize, 0);
    const sim::PipelineLibrary library(maker.device);
    maker.CreatePipelines(library.Handle());
    maker.device.GetRuntime().shaderCache.clear();
    return library.Serialize();
}

template <class Kind>
struct LibraryHost : Host<Kind> {
    const std::vector<u8> serialized = SerializeLibrary<Kind>(*this->adapter);
    std::optional<sim::PipelineLibrary> library;

    void Start(std::size_t count) {
        library.reset();
        Host<Kind>::Start(count);
        library.emplace(this->device->device, serialized);
    }
};

template <class Kind>
Subject LoadFromLibrary() {
    auto host = std::make_shared<LibraryHost<Kind>>();
    return Creations(host, [=] { host->device->CreatePipelines(host->library->Handle()); });
}

Subject OpenLibrary() {
    auto host = std::make_shared<LibraryHost<Compute>>();
    host->Start(1);
    return {.run = [=](std::size_t n) {
        while (n--) sim::PipelineLibrary(host->device->device, host->serialized);
    }};
}

Subject PassOverRecords() {
    constexpr std::size_t RecordBytes = 16;
    const std::vector<u8> records(sizeof(u32) + LibrarySize * RecordBytes, 1);
    return {.run = [=](std::size_t n) {
        while (n--) {
            u64 sum = 0;
            for (u32 i = 0; i < LibrarySize; ++i)
                sum += base::Load<u64>(records.data(), 12 + i * RecordBytes);
            bench::DoNotOptimize(sum);
        }
    }};
}

// The keys under which the runtime's cache has the programs of one stage.
template <class Record>
std::vector<u64> KeysOf(const sim::Runtime& runtime) {
    std::vector<u64> keys;
    for (const auto& [key, value] : runtime.shaderCache) {
        const auto program = BRIVO::DeserializeStageDescs<Record>(value);
        if (program && BRIVO::IsUsable(program->record)) keys.push_back(base::Load<u64>(key.data()));
    }
    std::ranges::shuffle(keys, std::minstd_rand{});  // applications don't ask in the order of the keys
    return keys;
}

// Copies the same programs out of the runtime's cache, each into memory of its own.
template <class Kind, class... Records>
Subject CopyTheSameValues() {
    struct Loader : Host<Kind> {
        std::vector<u64> keys[sizeof...(Records)];
        bench::CachedValues values;
    };
    auto loader = std::make_shared<Loader>();
    return {.run =
                [=](std::size_t n) {
                    for (std::size_t i = 0; i < n; ++i) {
                        for (const auto& keys : loader->keys)
                            loader->values.Take(loader->runtime, loader->device->device, keys[i]);
                    }
                },
            .prepare =
                [=](std::size_t n) {
                    loader->Start(n);
                    std::size_t stage = 0;
                    ((loader->keys[stage++] = KeysOf<Records>(loader->runtime)), ...);
                    loader->values.Clear(n * sizeof...(Records));
                }};
}

using namespace siblings;
BENCHMARK_AGAINST_FLOOR("pipeline.warm", CreateWarmPipelines<Compute>,
                        CopyTheSameValues<Compute, CompiledCsProgram>, bench::AtMost{4.3});
BENCHMARK_AGAINST_FLOOR("pipeline.graphics_warm", CreateWarmPipelines<Graphics>,
                        CopyTheSameValues<Graphics, CompiledPsProgram, CompiledVsProgram>,
                        bench::AtMost{5.95});
BENCHMARK_AGAINST_FLOOR("library.open", OpenLibrary, PassOverRecords, bench::AtMost{1.25});
BENCHMARK_AGAINST_FLOOR("library.load", LoadFromLibrary<Graphics>, CreateWarmPipelines<Graphics>,
                        bench::AtMost{1.0});
BENCHMARK_AGAINST_FLOOR("library.load_compute", LoadFromLibrary<Compute>, CreateWarmPipelines<Compute>,
                        bench::AtMost{1.4});

}  // namespace
