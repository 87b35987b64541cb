#include <cstdio>

#include "sim/adapter.h"
#include "sim/machine.h"

namespace {

void PrintVersions(const sim::Adapter& adapter) {
    std::puts("Interface versions");
    for (const ddi::DdiVersion version : adapter.SupportedVersions()) {
        std::printf("  0x%X, build %u\n", version.Interface(), version.Build());
    }
}

}  // namespace

int main() {
    const sim::Machine machine;
    sim::Runtime runtime;
    const sim::Adapter adapter(runtime);
    if (!adapter.IsOpen()) {
        std::printf("The adapter does not open: 0x%08X\n", static_cast<u32>(adapter.Result()));
        return 1;
    }
    PrintVersions(adapter);
}
