#include <cstdio>
#include <vector>

#include "sim/adapter.h"
#include "sim/machine.h"

// Opens the driver in the simulator and shows what its adapter offers.

namespace {

HRESULT Ask(const sim::Adapter& adapter, u32 type, void* answer, u32 size) {
    const ddi::GetCapsArguments question{.type = type, .data = answer, .dataSize = size};
    return adapter.Call(&ddi::AdapterTable::GetCaps, &question);
}

void PrintInterfaces(const sim::Adapter& adapter) {
    std::printf("interfaces     ");
    u32 last = 0;
    for (const ddi::DdiVersion version : adapter.SupportedVersions()) {
        if (version.Interface() != last) std::printf("%s%X", last == 0 ? "" : ", ", version.Interface());
        last = version.Interface();
    }
    std::puts("");
}

void PrintShaderModels(const sim::Adapter& adapter) {
    struct {
        u32* count;
        u32* models;
    } list{};
    u32 count = 0;
    list.count = &count;
    if (Ask(adapter, 1012, &list, sizeof list) != S_OK) return;
    std::vector<u32> models(count);
    list.models = models.data();
    if (models.empty() || Ask(adapter, 1012, &list, sizeof list) != S_OK) return;
    std::printf("shader models  up to %u.%u\n", models.back() >> 16, models.back() >> 4 & 0xF);
}

void PrintWaves(const sim::Adapter& adapter) {
    u32 options[16]{};
    if (Ask(adapter, 1004, options, sizeof options) != S_OK) return;
    std::printf("waves          %u to %u lanes, %u lanes at once\n", options[6], options[7], options[8]);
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
    std::puts("Adapter");
    PrintInterfaces(adapter);
    PrintShaderModels(adapter);
    PrintWaves(adapter);
}
