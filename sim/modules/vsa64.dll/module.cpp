#include <cinttypes>
#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/disassembler_control.h"

// The stand-in disassembler module: prints the mark that the stand-in compiler has put into a kernel.

namespace {

constexpr u32 Done = 0, Refused = 1;

sim::DisassemblerControl control;

struct Context {
    char listing[128];  // each one overwrites the last
};

bool Fails() {
    return ++control.calls == control.failingCall;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] u32 vsa_create_context(const void* options, void** context) {
    if (Fails() || base::Load<u64>(options) != 16 || base::Load<u32>(options, 12) != 0) return Refused;
    control.platform = base::Load<u32>(options, 8);
    *context = new Context;
    ++control.contexts;
    return Done;
}

// The context is gone even when this fails.
extern "C" [[gnu::visibility("default")]] u32 vsa_release_context(void* context) {
    explicit_bzero(context, sizeof(Context));
    delete static_cast<Context*>(context);
    --control.contexts;
    return Fails() ? Refused : Done;
}

extern "C" [[gnu::visibility("default")]] u32 vsa_disassemble(void* context, const void* options,
                                                              const void* kernel, u32 size, void* first,
                                                              void* second, const char** listing) {
    constexpr u64 Options[] = {24, 0, 0};
    if (Fails() || std::memcmp(options, Options, sizeof Options) != 0 || first != nullptr ||
        second != nullptr || size < sizeof(sim::KernelMark) + sizeof(u32))
        return Refused;
    constexpr u32 Compute = 5;
    const auto mark = base::Load<sim::KernelMark>(kernel);
    const u32 width = mark.shaderKind != Compute ? base::Load<u32>(kernel, sizeof mark) : 0;
    char* text = static_cast<Context*>(context)->listing;
    std::snprintf(text, sizeof(Context::listing), "kind %u, code %016" PRIX64 ", width %u → %u bytes\n",
                  mark.shaderKind, mark.code, width, size);
    *listing = text;
    return Done;
}

extern "C" [[gnu::visibility("default")]] sim::DisassemblerControl* GetDisassemblerControl() {
    return &control;
}
