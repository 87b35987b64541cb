#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/module.h"
#include "siblings/compiler.h"

// What a test can see and change of the stand-in compiler module.

namespace sim {

// The beginning of every kernel that the stand-in makes. In kernels of graphics stages, their SIMD width
// follows, in 32 bits.
struct KernelMark {
    static constexpr u64 Magic = 0x4C454E52454B;  // "KERNEL"
    u64 magic = Magic;
    u8 shaderKind;  // 0 pixel, 1 vertex, 2 geometry, 3 hull, 4 domain, 5 compute, 13 mesh, 14 amplification
    u8 compileMode;
    u16 programFlags;      // the lowest bits of its walker's dword 3, which dispatches have to keep
    u16 scratchKilobytes;  // that a thread spills
    u16 textureTable;      // see `ShaderTraits`
    u64 code;              // CityHash64 of the shader's code
    u64 inputs;            // a hash of everything else that the program depends on
};
static_assert(sizeof(KernelMark) == 32);

template <auto Entry>
unsigned CompilerSlot() {
    static const siblings::ShaderCompilerEntryTable entries{};
    return static_cast<unsigned>(reinterpret_cast<void* const*>(&(entries.*Entry)) -
                                 reinterpret_cast<void* const*>(&entries));
}

struct CompilerControl {
    // Called with the slot by each entry: before a program is made, and after one was released. May throw and
    // wait.
    std::function<void(unsigned slot)> onCall;
    // Called with each record that an entry has filled, to change it.
    std::function<void(unsigned slot, void* record)> onProgram;
    bool refusesToInitialize = false;
    bool addsRootArgument = false;  // signatures get one more argument than parameters

    std::array<std::atomic<unsigned>, 52> calls{};
    template <auto Entry>
    unsigned Calls() const {
        return calls[CompilerSlot<Entry>()];
    }

    // What the module was last called with. Pointers in it may be dangling.
    struct Inputs {
        siblings::CompilerOpenArgs open;
        ddi::PlatformDescription platform;
        siblings::CompilerPlatformArgs platformArgs;
        siblings::CompilerInitOptions initOptions;
        siblings::CsCompileOptions compute;
        siblings::GraphicsCompileInputs graphics;
        siblings::LinkedCompileInput linked;
        siblings::PipelineDescription pipeline;
        std::vector<u32> signatureFlags;                // of the ranges and root views of a root signature
        std::vector<siblings::OptionEntry> rootValues;  // passed for a compute or a pixel shader
    } last{};

    // Describes what the driver has not released, and what it released in a wrong way. Empty if all is well.
    std::string Problems() const {
        const std::lock_guard lock(mutex);
        std::string text = misuse;
        for (const auto& [slot, count] : live) {
            if (count != 0)
                text += std::to_string(count) + " not released for slot " + std::to_string(slot) + "; ";
        }
        return text;
    }

    void Reset() {
        const std::lock_guard lock(mutex);
        onCall = nullptr;
        onProgram = nullptr;
        refusesToInitialize = addsRootArgument = false;
        for (auto& count : calls) count = 0;
        last = {};
        misuse.clear();
    }

    mutable std::mutex mutex;      // guards `last` after Initialize, and what follows
    std::map<unsigned, int> live;  // how many results are not released, by the slot that releases them
    std::string misuse;
};

// The control of the module that the driver finds by its name.
inline CompilerControl& Compiler() {
    static const platform::Module module = platform::Module::Load("zsb64.dll");
    return *module.Entry<CompilerControl*()>("GetCompilerControl")();
}

}  // namespace sim
