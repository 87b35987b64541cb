#include "tests/fixture.h"

#include "gpu/commands/streamer.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/modules/plugin_control.h"

namespace sim {

using testing::IsEmpty;

namespace {

// Also loads the modules, before a test can hide their files. They stay loaded from test to test.
void ResetModules() {
    Compiler().Reset();
    KernelCompiler().Reset();
    KernelCompiler().runCompiler = [](const auto& compile) {
        const OutsideDriver outside;
        compile();
    };
    MemoryLayout().Reset();
    Plugin().Reset();
    Plugin().runOutsideDriver = KernelCompiler().runCompiler;
}

}  // namespace

SimulatorTest::SimulatorTest() {
    ResetModules();
}

SimulatorTest::~SimulatorTest() {
    ExpectClean(runtime);
    EXPECT_EQ(Compiler().Problems(), "");
    EXPECT_EQ(KernelCompiler().Problems(), "");
    EXPECT_EQ(Plugin().Problems(), "");
    EXPECT_EQ(MemoryLayout().alive.Total(), 0) << "not released in the memory-layout module";
    ResetModules();
}

ApplicationTest::ApplicationTest(const FrontEnd& frontEnd) {
    StartOn(frontEnd);
}

ApplicationTest::~ApplicationTest() {
    Stop();
}

void ApplicationTest::StartOn(const FrontEnd& frontEnd) {
    Stop();
    runtime.ClearLog();
    frontEnd_ = frontEnd;
    app.emplace(runtime, frontEnd);
}

void ApplicationTest::Stop() {
    if (!app) return;
    const u64 device = app->device.RuntimeHandle();
    app.reset();
    EXPECT_THAT(runtime.TakeErrors(device), IsEmpty())
        << "errors of the device that the test does not expect";
}

CommandList ApplicationTest::NewList(ddi::CommandListType type) const {
    return CommandList(app->device, app->pool, type);
}

const Gpu& ApplicationTest::Run(const CommandList& list) {
    return Run({&list});
}

const Gpu& ApplicationTest::Run(std::initializer_list<const CommandList*> lists) {
    runtime.kernel.gpu.ClearLog();
    for (const CommandList* list : lists) {
        list->Close();
        EXPECT_THAT(list->TakeErrors(), IsEmpty());
    }
    EXPECT_THAT(app->Execute(lists), IsEmpty());
    EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
    return runtime.kernel.gpu;
}

std::vector<KeptCommand> ApplicationTest::CommandsNamed(std::string_view name) const {
    std::vector<KeptCommand> commands = runtime.kernel.gpu.commands;
    std::erase_if(commands, [&](const KeptCommand& command) { return command->Name() != name; });
    return commands;
}

std::vector<u32> ApplicationTest::Flushes() const {
    std::vector<u32> flags;
    for (const KeptCommand& command : runtime.kernel.gpu.commands) {
        const bool isSelection =
            command->Name() == "CmdRegisterWrite" &&
            command->Get(&BRIVO::CmdRegisterWrite::offset) == BRIVO::Register::OnChipMemoryDivision;
        if (isSelection) flags.clear();
        if (command->Name() == "CmdPipeFlush") flags.push_back(command->Get(&BRIVO::CmdPipeFlush::flags));
    }
    return flags;
}

std::vector<HRESULT> ApplicationTest::Errors() {
    return runtime.TakeErrors(app->device.RuntimeHandle());
}

void ApplicationTest::FailEachCallback(const std::function<void()>& scenario, HRESULT result) {
    FailEach("callback", [&](u64 n) {
        runtime.ClearLog();
        if (n != 0) runtime.FailAny(n, result);
        scenario();
        EXPECT_GE(runtime.FallibleCallCount(), n) << "the scenario is not the same in each run";
        return runtime.FallibleCallCount();
    });
}

void ApplicationTest::FailEachAllocation(const std::function<void()>& scenario) {
    FailEach("allocation", [&](u64 n) {
        TakeAllocationCount();
        FailAllocation(n);
        scenario();
        FailAllocation(0);
        return TakeAllocationCount();
    });
}

void ApplicationTest::FailEach(const char* what, const std::function<u64(u64 n)>& run) {
    const auto startAfresh = [this] {
        StartOn(frontEnd_);
        runtime.shaderCache.clear();
    };
    startAfresh();
    const u64 count = run(0);
    EXPECT_GT(count, 0u) << "the scenario leads to no " << what;
    for (u64 n = 1; n <= count && !HasFailure(); ++n) {
        startAfresh();
        SCOPED_TRACE(testing::Message() << what << ' ' << n << " fails");
        run(n);
        Stop();
        ExpectClean(runtime);
    }
    startAfresh();
}

}  // namespace sim
