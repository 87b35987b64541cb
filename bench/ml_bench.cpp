#include "bench/bench.h"
#include "bench/cached_values.h"
#include "bench/host.h"
#include "core/device.h"
#include "gpu/compute_state.h"
#include "ml/gemm/description.h"
#include "ml/lstm/description.h"
#include "shader/kernel_builder.h"
#include "sim/meta_command.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/pipelines.h"

namespace {

using namespace BRIVO;
using bench::Subject;

GemmCreateDesc DescribeGemm() {
    constexpr u64 Side = 100;
    const MetaCommandTensorDesc matrix{
        {.DimensionCount = 4, .Size = {1, 1, Side, Side}, .Stride = {0, 0, Side, 1}}, {1, 1, 1, 1}};
    return {matrix, matrix, {matrix, 0}, matrix, {.Alpha = 1, .Beta = 1, .Activation = {{}, 1}}};
}

const GemmCreateDesc Gemm = DescribeGemm();

constexpr u64 LstmSteps = 64;

LstmCreateDesc DescribeLstm() {
    constexpr u64 Batch = 4, Inputs = 48, Cells = 32, Gates = 4 * Cells;
    const auto packed = [](u64 n, u64 c, u64 h, u64 w) {
        return MetaCommandTensorDesc{
            {.DimensionCount = 4, .Size = {n, c, h, w}, .Stride = {c * h * w, h * w, w, 1}}, {1, 1, 1, 1}};
    };
    const MetaCommandOptionalTensorDesc absent{{}, 1};
    return {.InputDesc = packed(1, LstmSteps, Batch, Inputs),
            .WeightDesc = packed(1, 1, Gates, Inputs),
            .RecurrenceDesc = packed(1, 1, Gates, Cells),
            .BiasDesc = {packed(1, 1, 1, 2 * Gates), 0},
            .HiddenInitDesc = absent,
            .CellMemInitDesc = absent,
            .SequenceLengthsDesc = absent,
            .PeepholeDesc = absent,
            .SingleOutputDesc = absent,
            .SequenceOutputDesc = {packed(LstmSteps, 1, Batch, Cells), 0},
            .CellSingleOutputDesc = absent};
}

// The descriptors of the resources, enough for both operators.
constexpr u64 Handles[] = {0x100, 0x140, 0x180, 0x1C0, 0, 0, 0, 0, 0, 0x200, 0, 0, 0x240};

// --- Recording ---

// The size of each operator's smallest block of constants: a kernel's arguments, then the identifiers of its
// work-items.
constexpr u32 GemmConstantBytes = 544, LstmConstantBytes = 192;

template <u32 ConstantBytes, class Description>
Subject ExecuteOperator(const ddi::Guid& id, const Description& description) {
    struct Host : bench::Host {
        std::optional<sim::MetaCommand> command;
        const bench::Entry<slot::ExecuteMetaCommand> executeCommand{app.device};
    };
    auto host = std::make_shared<Host>();
    u32 minBytes = ~0u;
    sim::KernelCompiler().onKernel = [&](siblings::KernelBinaryRecord& kernel, auto&) {
        minBytes = std::min(minBytes, u32{kernel.program.constantBytes});
    };
    ThrowIfFailed(host->command.emplace(host->app.device, id, &description, sizeof description).Result());
    sim::KernelCompiler().onKernel = nullptr;
    if (minBytes != ConstantBytes) throw std::logic_error("The floor does not store the same words.");
    return {.run =
                [=](std::size_t n) {
                    HandleRecord *const list = host->list.Handle(), *const command = host->command->Handle();
                    while (n--) host->executeCommand(list, command, Handles, sizeof Handles);
                },
            .prepare =
                [=](std::size_t) {
                    host->close(host->list.Handle());
                    host->Reset();
                }};
}

// A driver that knows its kernels and checks nothing. Each dispatch has a block of constants, a descriptor
// and a walker, and is preceded by a flush if it is one of a chain; the front end is set up again for every
// eight descriptors.
template <u32 ConstantBytes, std::size_t DispatchesOfOne>
struct EmptyDriver {
    struct Constants {
        u32 surfaces[4];
        u32 rest[ConstantBytes / sizeof(u32) - 4];
    };
    struct FrontEnd {
        CmdPipeFlush stall;
        CmdComputeFrontEnd state;
        CmdComputeStateFlush flush;
        CmdKernelDescriptorLoad load;
    };
    struct NoFlush {};
    struct Dispatch {
        Constants constants;
        KernelDescriptor descriptor;
        [[no_unique_address]] std::conditional_t<(DispatchesOfOne > 1), CmdPipeFlush, NoFlush> flush;
        CmdComputeWalker walker;
    };
    static constexpr std::size_t KernelsPerFrontEnd = 8;

    Dispatch preparedDispatch{};
    FrontEnd preparedFrontEnd{};
    std::vector<Dispatch> dispatches;
    std::vector<FrontEnd> frontEnds;
    std::size_t count = 0;

    static void Execute(EmptyDriver* driver, const u64* handles) {
        for (std::size_t left = DispatchesOfOne; left > 0; --left) {
            const std::size_t i = driver->count++;
            if (i % KernelsPerFrontEnd == 0)
                driver->frontEnds[i / KernelsPerFrontEnd] = driver->preparedFrontEnd;
            Dispatch& dispatch = driver->dispatches[i] = driver->preparedDispatch;
            const u64* handle = handles;
            for (u32& surface : dispatch.constants.surfaces) surface = static_cast<u32>(*handle++) << 6;
        }
    }
    void (*volatile slot)(EmptyDriver*, const u64*) = Execute;
};

template <u32 ConstantBytes, std::size_t DispatchesOfOne>
Subject StoreTheSameWords() {
    using Driver = EmptyDriver<ConstantBytes, DispatchesOfOne>;
    auto driver = std::make_shared<Driver>();
    return {.run =
                [=](std::size_t n) {
                    while (n--) driver->slot(driver.get(), Handles);
                },
            .prepare =
                [=](std::size_t n) {
                    driver->dispatches.resize(n * DispatchesOfOne);
                    driver->frontEnds.resize(n * DispatchesOfOne / Driver::KernelsPerFrontEnd + 1);
                    driver->count = 0;
                }};
}

Subject ExecuteGemms() {
    return ExecuteOperator<GemmConstantBytes>(sim::guid::Gemm, Gemm);
}

Subject ExecuteLstms() {
    return ExecuteOperator<LstmConstantBytes>(sim::guid::Lstm, DescribeLstm());
}

BENCHMARK_AGAINST_FLOOR("ml.execute", ExecuteGemms, StoreTheSameWords<GemmConstantBytes, 1>,
                        bench::AtMost{3.1});
BENCHMARK_AGAINST_FLOOR("ml.execute_lstm", ExecuteLstms, StoreTheSameWords<LstmConstantBytes, 2 * LstmSteps>,
                        bench::AtMost{4.65});

// --- Creation ---

// An application that has run before: the runtime's cache has the kernel.
struct WarmHost : bench::Host {
    WarmHost() {
        sim::ProvideShaderCache(app.device);
        ThrowIfFailed(sim::MetaCommand(app.device, sim::guid::Gemm, &Gemm, sizeof Gemm).Result());
    }
};

Subject CreateWarmGemms() {
    struct Creator : WarmHost {
        ~Creator() { Prepare(0); }
        void Prepare(std::size_t count) {
            for (HandleRecord& record : records) app.device.Call(slot::DestroyMetaCommand, &record);
            records.assign(count, {});
        }
        const bench::Entry<slot::CreateMetaCommand> create{app.device};
        std::vector<HandleRecord> records;
    };
    auto host = std::make_shared<Creator>();
    return {.run =
                [=](std::size_t) {
                    for (HandleRecord& record : host->records)
                        host->create(host->app.device.Handle(), sim::guid::Gemm, 1u, &Gemm, sizeof Gemm,
                                     &record, 0u);
                },
            .prepare = [=](std::size_t n) { host->Prepare(n); }};
}

Subject CopyTheSameKernel() {
    struct Loader : WarmHost {
        bench::CachedValues values;
    };
    auto host = std::make_shared<Loader>();
    return {.run =
                [=](std::size_t n) {
                    const u64 key = base::Load<u64>(host->runtime.shaderCache.begin()->first.data());
                    while (n--) host->values.Take(host->runtime, host->app.device, key);
                },
            .prepare = [=](std::size_t n) { host->values.Clear(n); }};
}

BENCHMARK_AGAINST_FLOOR("ml.create_warm", CreateWarmGemms, CopyTheSameKernel, bench::AtMost{4.65});

}  // namespace
