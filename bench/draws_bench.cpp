#include <atomic>
#include <deque>
#include <thread>

#include "bench/bench.h"
#include "bench/host.h"
#include "core/adapter.h"
#include "core/device.h"
#include "gpu/commands/draw_state.h"
#include "pipeline/root_signature.h"
#include "sim/gpu/draw_inputs.h"
#include "sim/graphics_pipeline.h"

// Compares draws with an empty driver: as many calls through table slots, which store the same words, call
// the compiler module where a driver must, and check nothing.

namespace {

using namespace BRIVO;
using bench::Subject;

enum Parameter : u32 { Constants, Table };
constexpr ddi::DescriptorRange Range{ddi::DescriptorRangeType::ShaderResources, 4, 0, 0, 0, 0};
constexpr ddi::RootParameter Parameters[] = {
    {.type = ddi::RootParameter::Constants, .use = {0, 0, 4}, .visibility = 0},
    {.type = ddi::RootParameter::DescriptorTable, .table = {1, &Range}, .visibility = 0},
};
constexpr u32 Pipelines = 16;

// The slots that are measured, of either driver.
struct Slots {
    void (*draw)(HandleRecord*, u32, u32, u32, u32);
    void (*drawIndexed)(HandleRecord*, u32, u32, u32, i32, u32);
    void (*setConstant)(HandleRecord*, u32, u32, u32);
    void (*setTable)(HandleRecord*, u32, u64);
    void (*setVertexBuffers)(HandleRecord*, u32, u32, const ddi::VertexBufferView*);
    void (*setPipelineState)(HandleRecord*, HandleRecord*);
};

// An application that records into a list. Each function is the work of one benchmark.
struct Recorder {
    Slots slots;
    HandleRecord* list;
    std::array<HandleRecord*, Pipelines> pipelines;
    std::array<ddi::VertexBufferView, 8> meshes;

    void Draw(std::size_t n) const {
        for (u32 i = 0; i < n; ++i) slots.draw(list, 3 + i, 1, 0, 0);
    }
    void DrawChanging(std::size_t n) const {
        for (u32 i = 0; i < n; ++i) {
            slots.setConstant(list, Constants, i, 0);
            slots.setTable(list, Table, 320 + 64 * (i % 64));
            slots.setVertexBuffers(list, 0, 1, &meshes[i % meshes.size()]);
            slots.drawIndexed(list, 3 + i, 1, 0, 0, 0);
        }
    }
    void SwitchPipelines(std::size_t n) const {
        for (u32 i = 1; i <= n; ++i) {
            slots.setPipelineState(list, pipelines[i % Pipelines]);
            slots.draw(list, 3, 1, 0, 0);
        }
    }
};
using Work = void (Recorder::*)(std::size_t) const;

// --- This driver ---

// Describes one of the pipelines. Each has its own shaders; some blend, some cull nothing, some write no
// depth.
sim::GraphicsDescription Material(u32 number) {
    sim::GraphicsDescription description{.vertex = {{.name = 1 + number, .inputs = 1}},
                                         .pixel = {{.name = 100 + number}},
                                         .elements = {{{.format = ddi::Format::R32G32B32_FLOAT}}}};
    description.blend->targets[0].blendEnable = number / 2 % 2;
    description.blend->targets[0].destination = ddi::Blend::One;
    if (number / 4 % 2 != 0) description.rasterizer->cullMode = ddi::CullMode::None;
    if (number / 8 != 0) description.depthStencil->depthWriteMask = 0;
    return description;
}

struct Host : bench::Host {
    Host() {
        for (u32 i = 0; i < Pipelines; ++i) pipelines.emplace_back(app.device, signature, Material(i));
    }

    const sim::RootSignature signature{app.device, {std::size(Parameters), Parameters, 0, nullptr, 0}};
    std::deque<sim::GraphicsPipeline> pipelines;
};

// A list with an allocator of its own.
struct List {
    explicit List(const Host& ofHost) : host(ofHost) {
        const sim::Device& device = host.app.device;
        recorder.slots = {device.Entry(slot::DrawInstanced).function,
                          device.Entry(slot::DrawIndexedInstanced).function,
                          device.Entry(slot::SetGraphicsRoot32BitConstant).function,
                          device.Entry(slot::SetGraphicsRootDescriptorTable).function,
                          device.Entry(slot::IaSetVertexBuffers).function,
                          device.Entry(slot::SetPipelineState).function};
        recorder.list = list.Handle();
        for (u32 i = 0; i < Pipelines; ++i) recorder.pipelines[i] = host.pipelines[i].Handle();
        for (u32 i = 0; i < recorder.meshes.size(); ++i)
            recorder.meshes[i] = {host.app.buffer.Address() + 4096 * i, 4096, 12};
    }

    // Starts a recording, and draws once.
    void Start() {
        list.Close();
        allocator.Reset();
        list.Reset(pool);
        list.Call(slot::SetGraphicsRootSignature, host.signature.Handle());
        list.Call(slot::SetPipelineState, recorder.pipelines[0]);
        list.Call(slot::IaSetVertexBuffers, 0, 1, recorder.meshes.data());
        recorder.Draw(1);
    }

    const Host& host;
    sim::CommandAllocator allocator{host.app.device};
    const sim::CommandPool pool{host.app.device, allocator};
    const sim::CommandList list{host.app.device, pool};
    Recorder recorder;
};

struct HostWithList : Host {
    List own{*this};
};

template <Work Measured>
Subject InThisDriver() {
    auto host = std::make_shared<HostWithList>();
    return {.run = [=](std::size_t n) { (host->own.recorder.*Measured)(n); },
            .prepare = [=](std::size_t) { host->own.Start(); }};
}

// --- The empty driver ---

struct EmptyList {
    u8* next;
    std::array<u32, 8> arguments;
    const ShaderCompiler* compiler;
    const siblings::LayoutSelector* encoding;

    static EmptyList& Of(HandleRecord* handle) { return *static_cast<EmptyList*>(handle->object); }
    void* Take(std::size_t size) { return std::exchange(next, next + size); }
};
using Words = std::vector<u32>;

void StoreDraw(HandleRecord* handle, u32 vertices, u32 instances, u32 startVertex, u32 startInstance) {
    ::new (EmptyList::Of(handle).Take(sizeof(CmdDrawPrimitive)))
        CmdDrawPrimitive{CmdDrawPrimitive::Predicated, 0, vertices, startVertex, instances, startInstance, 0};
}

void StoreArgumentsAndDraw(HandleRecord* handle, u32 indices, u32 instances, u32 start, i32 base,
                           u32 startInstance) {
    struct Stored {
        std::array<u32, 8> arguments;
        CmdConstants vertex, pixel;
        CmdDrawPrimitive draw;
    };
    EmptyList& list = EmptyList::Of(handle);
    const u64 address = reinterpret_cast<u64>(list.next);
    auto* stored = static_cast<Stored*>(list.Take(sizeof(Stored)));
    for (std::size_t i = 0; i < list.arguments.size(); ++i) {
        u32 word = list.arguments[i];
        bench::DoNotOptimize(word);  // one by one: a wide load would wait for the store of the constant
        stored->arguments[i] = word;
    }
    ::new (&stored->vertex)
        CmdConstants{CmdConstants::Header(Stage::Vertex), {0, 1, 0, 0}, {0, address, 0, 0}};
    ::new (&stored->pixel) CmdConstants{CmdConstants::Header(Stage::Pixel), {0, 1, 0, 0}, {0, address, 0, 0}};
    ::new (&stored->draw) CmdDrawPrimitive{CmdDrawPrimitive::Predicated,
                                           CmdDrawPrimitive::Indexed,
                                           indices,
                                           start,
                                           instances,
                                           startInstance,
                                           base};
}

void StoreConstant(HandleRecord* handle, u32, u32 value, u32 offset) {
    EmptyList::Of(handle).arguments[offset] = value;
}

void StoreTable(HandleRecord* handle, u32, u64 table) {
    EmptyList& list = EmptyList::Of(handle);
    list.arguments[4] = list.compiler->CallCompilerEntry<&ShaderCompilerEntryTable::QueryRootLayoutOffset>(
        static_cast<u32>(table), list.encoding);
}

void StoreVertexBuffer(HandleRecord* handle, u32, u32, const ddi::VertexBufferView* view) {
    struct Stored {
        CmdPipeFlush invalidate;
        CmdVertexBuffers header;
        VertexBufferState buffer;
    };
    ::new (EmptyList::Of(handle).Take(sizeof(Stored))) Stored{{.flags = CmdPipeFlush::VertexFetchInvalidate},
                                                              {CmdVertexBuffers::Header(1)},
                                                              {view->stride, view->address, view->size}};
}

void StoreTransition(HandleRecord* handle, HandleRecord* pipeline) {
    const Words& words = *static_cast<const Words*>(pipeline->object);
    std::memcpy(EmptyList::Of(handle).Take(words.size() * sizeof(u32)), words.data(),
                words.size() * sizeof(u32));
}

struct EmptyDriver : HostWithList {
    EmptyDriver() {
        empty.compiler = &ObjectFromHandle<Device>(app.device.Handle()).adapter.compiler;
        empty.encoding = ObjectFromHandle<RootSignature>(signature.Handle()).ArgumentOf(Table).tableEncoding;
        LearnTransitions();
        recorder.slots = {StoreDraw,  StoreArgumentsAndDraw, StoreConstant,
                          StoreTable, StoreVertexBuffer,     StoreTransition};
        recorder.list = &handle;
        for (u32 i = 0; i < Pipelines; ++i) recorder.pipelines[i] = &(pipelineHandles[i] = {&transitions[i]});
    }

    // Copies what this driver writes when it changes to each pipeline state: the commands and the blend
    // table.
    void LearnTransitions() {
        runtime.kernel.gpu.keepsCommands = true;
        own.Start();
        own.recorder.SwitchPipelines(Pipelines);
        own.list.Close();
        app.Execute({&own.list});
        u32 draws = 0;
        for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
            Words& words = transitions[draws % Pipelines];
            if (command->Name() == "CmdDrawPrimitive") {
                ++draws;
            } else if (draws != 0 && !command->Name().starts_with("CmdBatch")) {
                words.insert(words.end(), command->dwords.begin(), command->dwords.end());
                if (command->Name() != "CmdBlendStatePointer") continue;
                const auto& table = runtime.kernel.gpu.draws[draws].inputs->blendTable;
                words.insert(words.end(), table.begin(), table.end());
            }
        }
    }

    void Start(std::size_t n) {
        constexpr std::size_t MaxBytesOfOne = 512;
        memory.resize(n * MaxBytesOfOne);
        empty.next = memory.data();
    }

    std::vector<u8> memory;
    EmptyList empty{};
    HandleRecord handle{&empty};
    std::array<Words, Pipelines> transitions;
    std::array<HandleRecord, Pipelines> pipelineHandles;
    Recorder recorder = own.recorder;
};

template <Work Measured>
Subject InAnEmptyDriver() {
    auto driver = std::make_shared<EmptyDriver>();
    return {.run = [=](std::size_t n) { (driver->recorder.*Measured)(n); },
            .prepare = [=](std::size_t n) { driver->Start(n); }};
}

// --- Threads ---

// Each thread records all of the draws into a list of its own. The measuring thread is one of them. One
// repetition is a whole frame, so that the threads run at the same time for nearly all of it.
struct Team : Host {
    static constexpr std::size_t DrawsOfFrame = 16384;

    explicit Team(u32 size) {
        for (u32 i = 0; i < size; ++i) lists.emplace_back(*this);
    }

    void Start(std::size_t n) {
        helpers.clear();
        for (List& each : lists) each.Start();
        isOpen = false;
        waiting = 0;
        for (u32 i = 1; i < lists.size(); ++i) {
            helpers.emplace_back([this, i, n] {
                ++waiting;
                while (!isOpen) continue;
                lists[i].recorder.SwitchPipelines(n * DrawsOfFrame);
                --waiting;
            });
        }
        while (waiting != helpers.size()) std::this_thread::yield();
    }
    void Run(std::size_t n) {
        isOpen = true;
        lists[0].recorder.SwitchPipelines(n * DrawsOfFrame);
        while (waiting != 0) continue;
    }

    std::deque<List> lists;
    std::atomic<bool> isOpen;
    std::atomic<std::size_t> waiting;
    std::vector<std::jthread> helpers;
};

template <u32 Threads>
Subject SwitchPipelinesOn() {
    auto team = std::make_shared<Team>(Threads);
    return {.run = [=](std::size_t n) { team->Run(n); }, .prepare = [=](std::size_t n) { team->Start(n); }};
}

BENCHMARK_AGAINST_FLOOR("recording.draw", InThisDriver<&Recorder::Draw>, InAnEmptyDriver<&Recorder::Draw>,
                        bench::AtMost{1.9});
BENCHMARK_AGAINST_FLOOR("recording.draw_changing", InThisDriver<&Recorder::DrawChanging>,
                        InAnEmptyDriver<&Recorder::DrawChanging>, bench::AtMost{2.5});
BENCHMARK_AGAINST_FLOOR("recording.pipeline_switch", InThisDriver<&Recorder::SwitchPipelines>,
                        InAnEmptyDriver<&Recorder::SwitchPipelines>, bench::AtMost{3.45});
BENCHMARK_AGAINST_FLOOR("recording.threads", SwitchPipelinesOn<4>, SwitchPipelinesOn<1>, bench::AtMost{1.4});

}  // namespace
