#include <cstdio>
#include <cstdlib>
#include <optional>
#include <span>
#include <string>

#include "sim/host/frame/findings.h"
#include "sim/host/png_file.h"
#include "sim/machine.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/modules/memory_layout_control.h"

// Plays one frame in the simulator, prints what happened, and fails if anything is wrong or still alive.

namespace {

constexpr char Usage[] =
    "usage: run.sh [--commands] [--picture FILE]\n"
    "  --commands      prints every command that the GPU was given\n"
    "  --picture FILE  where the PNG goes, in place of " DEFAULT_PICTURE "\n";

constexpr char Legend[] =
    "Each line has a command's GPU address, its name, and those of its fields that are not 0. Of one-bit\n"
    "fields, only the name is shown. src/gpu/commands/ describes all fields; \"other bits\" belong to none.\n"
    "The first submission of a queue is the driver's own, with the state that all lists start from.";

struct Options {
    bool printsCommands = false;
    std::string picture = DEFAULT_PICTURE;
};

std::optional<Options> ParseOptions(std::span<char*> arguments) {
    Options options;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        if (argument == "--commands") {
            options.printsCommands = true;
        } else if (argument == "--picture" && i + 1 < arguments.size()) {
            options.picture = arguments[++i];
        } else {
            return std::nullopt;
        }
    }
    return options;
}

void PrintCommands(const sim::Runtime& runtime) {
    std::puts(Legend);
    const auto submissions = runtime.ArgumentsOf<ddi::SubmitArguments>("Submit");
    std::size_t next = 0;
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        if (next < submissions.size() && command->address == submissions[next].address)
            std::printf("\nSubmission %zu\n", ++next);
        std::printf("  %s\n", sim::Describe(*command).c_str());
        if (command->Name() == "CmdDrawPrimitive" || command->Name() == "CmdComputeWalker") std::puts("");
    }
    std::puts("");
}

void PrintTotals(const sim::Runtime& runtime, frame::Settings settings) {
    const ddi::PlatformDescription& platform = settings.frontEnd.Block().platform;
    const sim::Gpu& gpu = runtime.kernel.gpu;
    std::printf("One frame of %u x %u pixels on device 0x%04X, through interface %X, build %u\n",
                settings.width, settings.height, u32{platform.deviceId}, settings.version.Interface(),
                settings.version.Build());
    std::printf("The driver made %zu callbacks, %zu of them submissions.\n", runtime.Calls().size(),
                runtime.CallCount("Submit"));
    std::printf(
        "The GPU ran %zu commands, with %zu draws and %zu dispatches; the driver's own are among them.\n\n",
        gpu.commands.size(), gpu.draws.size(), gpu.dispatches.size());
}

// Finds the objects that the driver has not released, and the problems that the simulator has noticed.
std::vector<frame::Finding> CheckEnd(sim::Runtime& runtime) {
    std::vector<frame::Finding> findings;
    const auto report = [&](const char* who, const std::string& text) {
        if (!text.empty()) findings.push_back({who, text, false});
    };
    for (const std::string& problem : runtime.TakeProblems()) report("problem", problem);
    report("shader compiler", sim::Compiler().Problems());
    report("kernel compiler", sim::KernelCompiler().Problems());
    report("still alive", runtime.Alive());
    if (sim::MemoryLayout().alive.Total() != 0) report("still alive", "objects of the memory-layout module");
    if (findings.empty())
        findings.push_back({"end", "all objects are released, and no problems are reported", true});
    return findings;
}

// Prints the findings. Returns whether all of them are right.
bool Print(const std::vector<frame::Finding>& findings) {
    for (const auto& [step, text, isRight] : findings)
        std::printf("%-6s %-17s %s\n", isRight ? "ok" : "WRONG", step.c_str(), text.c_str());
    return std::ranges::all_of(findings, &frame::Finding::isRight);
}

std::vector<frame::Finding> CheckFrame(const frame::Outcome& outcome, const sim::Gpu& gpu,
                                       const Options& options) {
    if (outcome.result != S_OK)
        return {{"frame", "a call fails with " + sim::Hex(static_cast<u32>(outcome.result)), false}};
    std::vector<frame::Finding> findings = frame::CheckSteps(outcome, gpu);
    std::ranges::copy(frame::CheckPasses(outcome), std::back_inserter(findings));
    findings.push_back(
        {"picture", options.picture, frame::WritePng(options.picture, outcome.before, outcome.after)});
    return findings;
}

}  // namespace

int main(int count, char** arguments) {
    const std::optional<Options> options = ParseOptions({arguments, arguments + count});
    if (!options) {
        std::fputs(Usage, stderr);
        return EXIT_FAILURE;
    }
    const sim::Machine machine;
    // Loads these modules here too, so that they and their records remain after the driver has unloaded them.
    sim::Compiler(), sim::KernelCompiler(), sim::MemoryLayout();
    sim::ChoosePasses({.antiAliases = true, .sharpens = true});
    sim::Runtime runtime;
    const frame::Settings settings;
    const frame::Outcome outcome = frame::Play(runtime, settings);

    if (options->printsCommands) PrintCommands(runtime);
    PrintTotals(runtime, settings);
    const bool isFrameRight = Print(CheckFrame(outcome, runtime.kernel.gpu, *options));
    const bool isEndRight = Print(CheckEnd(runtime));
    return isFrameRight && isEndRight ? EXIT_SUCCESS : EXIT_FAILURE;
}
