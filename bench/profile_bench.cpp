#include <fstream>

#include "bench/bench.h"
#include "platform/trust.h"
#include "sim/adapter.h"
#include "sim/installed_profile.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/profile_settings.h"

namespace {

// A program with a signed profile module that sets every setting.
struct ProfiledMachine {
    ProfiledMachine() {
        sim::MemoryLayout();  // stays loaded, as in a process that has a device
        u32 value = 0;
        for (const u64 name : sim::ProfileSettingNames())
            installed.profile.settings.push_back({name, value ^= 1});
        for (u64 i = 0; i < 64; ++i) installed.profile.simdWidths.push_back({{i, ~i}, 16});
    }

    sim::Machine machine;
    sim::InstalledProfile installed{"HaloInfinite"};
    sim::Runtime runtime;
    sim::Driver driver;  // keeps the driver's module loaded
};

ProfiledMachine& TheMachine() {
    static ProfiledMachine machine;
    return machine;
}

bench::Subject OpenAdapter() {
    return {[&machine = TheMachine()](std::size_t n) {
        while (n--) bench::DoNotOptimize(sim::Adapter(machine.runtime).IsOpen());
    }};
}

bench::Subject ReadAndVerifyModule() {
    return {[&machine = TheMachine()](std::size_t n) {
        while (n--) {
            std::vector<u8> content(std::filesystem::file_size(machine.installed.moduleFile));
            std::ifstream(machine.installed.moduleFile, std::ios::binary)
                .read(reinterpret_cast<char*>(content.data()), static_cast<std::streamsize>(content.size()));
            bench::DoNotOptimize(platform::Sha256(content));
        }
    }};
}

BENCHMARK_AGAINST_FLOOR("profile.open", OpenAdapter, ReadAndVerifyModule, bench::AtMost{2.05});

}  // namespace
