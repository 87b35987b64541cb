#include <cstring>
#include <list>
#include <mutex>

#include "base/table.h"
#include "kernels.h"
#include "sim/modules/kernel_compiler_control.h"

// The stand-in for the deep-learning plug-in. It has kernels for every request.

namespace {

using namespace siblings;
using Call = sim::PluginSettings::Call;

constexpr u8 Garbage = 0xCD;
constexpr u64 GarbageHighHalf = u64{0xCDCDCDCD} << 32;

struct Answer {
    std::vector<sim::PluginKernel> kernels;
    std::vector<std::vector<u8>> codes;
    std::vector<QnetKernelAlt> list;
};

sim::PluginControl control;
std::mutex mutex;  // guards `answers` and what the control records
std::list<Answer> answers;

std::vector<u8> CodeOf(const sim::PluginKernel& kernel) {
    if (kernel.isPrecompiled)
        return sim::KernelCompiler().Precompile(kernel.text, kernel.options, {.isForMetaCommand = true});
    return {kernel.text.c_str(), kernel.text.c_str() + kernel.text.size() + 1};
}

QnetKernelAlt EntryOf(const sim::PluginKernel& kernel, const std::vector<u8>& code) {
    QnetKernelAlt entry;
    std::memset(&entry, Garbage, sizeof entry);
    entry.Code = code.data();
    entry.CodeSize = code.size();
    entry.Options = kernel.options.empty() ? nullptr : kernel.options.c_str();
    entry.Name = "plugin_kernel";
    entry.GlobalSize = kernel.globalSize;
    for (u64& size : entry.GlobalSize) size |= GarbageHighHalf;
    entry.LocalSize = kernel.localSize;
    entry.Kind = kernel.kind;
    entry.ReorderedWeightBytes = kernel.reorderedWeightBytes;
    if (kernel.isPrecompiled) entry.CodeForm = QnetKernelAlt::Precompiled;
    return entry;
}

void HandOut(std::vector<sim::PluginKernel> kernels, const QnetKernelAlt** list, u64* count) {
    if (control.engines.empty()) control.misuse += "a query came before the engine was set; ";
    if (*list != nullptr || *count != 0) control.misuse += "a query started with a result already set; ";
    if (control.onCall) control.onCall(Call::Query);
    if (control.onAnswer) control.onAnswer(kernels);
    if (kernels.empty()) return;
    Answer answer{std::move(kernels)};
    for (const sim::PluginKernel& kernel : answer.kernels)
        answer.list.push_back(EntryOf(kernel, answer.codes.emplace_back(CodeOf(kernel))));
    *list = answer.list.data();
    *count = answer.list.size() | GarbageHighHalf;
    answers.push_back(std::move(answer));
    ++control.liveAnswers;
}

// Passes the work on by reference: copying it would be an allocation that counts as the driver's.
template <class Work>
void Serve(const Work& work) {
    const std::lock_guard lock(mutex);
    control.runOutsideDriver(std::cref(work));
}

void OnSetEngine(const QnetEngineDesc* engine) {
    Serve([&] {
        control.engines.push_back(
            {engine->DeviceName, engine->EngineWord, engine->Version, engine->Extensions});
        if (control.onCall) control.onCall(Call::SetEngine);
    });
}

void OnConvolution(const QnetConvolutionDesc* convolution, const QnetKernelAlt** list, u64* count) {
    Serve([&] {
        control.convolutions.push_back(*convolution);
        HandOut(ConvolutionKernels(*convolution, control), list, count);
    });
}

void OnPooling(const QnetPoolingDesc* pooling, const QnetKernelAlt** list, u64* count) {
    Serve([&] {
        control.poolings.push_back(*pooling);
        HandOut({PoolingKernel(*pooling, control)}, list, count);
    });
}

void OnRelease(const QnetKernelAlt** list, u64* count) {
    Serve([&] {
        const std::size_t released = answers.remove_if([&](const Answer& answer) {
            return answer.list.data() == *list && answer.list.size() == static_cast<u32>(*count);
        });
        if (released == 0) control.misuse += "a list was released that the module did not return; ";
        control.liveAnswers -= released;
        if (control.onCall) control.onCall(Call::Release);
    });
}

}  // namespace

// The loader resolves such an export at each look-up, so a test can make it disappear.
#define OPTIONAL_EXPORT(name, function)                                            \
    extern "C" decltype(function)* Resolve##name() {                               \
        return base::Contains(control.missingExports, #name) ? nullptr : function; \
    }                                                                              \
    extern "C" [[gnu::visibility("default"), gnu::ifunc("Resolve" #name)]] decltype(function) name

OPTIONAL_EXPORT(SetEngine, OnSetEngine);
OPTIONAL_EXPORT(GetConvolutionAlt, OnConvolution);
OPTIONAL_EXPORT(GetPoolingAlt, OnPooling);
OPTIONAL_EXPORT(ReleaseMemory, OnRelease);

extern "C" [[gnu::visibility("default")]] sim::PluginControl* GetPluginControl() {
    return &control;
}
