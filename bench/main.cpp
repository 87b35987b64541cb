#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "bench/bench.h"

namespace bench {
namespace {

using Seconds = std::chrono::duration<double>;

// Short runs fit between the disturbances of a busy machine, and what they write stays in the caches.
constexpr Seconds RunTime{0.0001};
constexpr Seconds BenchmarkTime{1};
constexpr int MinRounds = 7;
// Other programs on the same processor can slow down everything but the floors for half a minute. So
// benchmarks above their limits are measured again.
constexpr int Attempts = 3;
constexpr std::chrono::seconds Pause{20};

struct Benchmark {
    std::string name;
    SetUp work;
    SetUp floor;
    AtMost limit;
};

std::vector<Benchmark>& Benchmarks() {
    static std::vector<Benchmark> benchmarks;
    return benchmarks;
}

Seconds TimeOf(const Subject& subject, std::size_t n) {
    if (subject.prepare) subject.prepare(n);
    const auto start = std::chrono::steady_clock::now();
    subject.run(n);
    return std::chrono::steady_clock::now() - start;
}

std::size_t RepetitionsForOneRun(const Subject& subject) {
    std::size_t n = 1;
    // The first run of each length pays for its memory.
    while (std::min(TimeOf(subject, n), TimeOf(subject, n)) < RunTime) n *= 2;
    return n;
}

std::string Text(Seconds time) {
    const double nanoseconds = time.count() * 1e9;
    char text[32];
    if (nanoseconds < 1e4) {
        std::snprintf(text, sizeof text, "%.1f ns", nanoseconds);
    } else if (nanoseconds < 1e7) {
        std::snprintf(text, sizeof text, "%.1f us", nanoseconds / 1e3);
    } else {
        std::snprintf(text, sizeof text, "%.1f ms", nanoseconds / 1e6);
    }
    return text;
}

// Returns false if the benchmark is above its limit.
bool Run(const Benchmark& benchmark) {
    const Subject work = benchmark.work();
    const Subject floor = benchmark.floor();
    const std::size_t n = RepetitionsForOneRun(work);

    Seconds bestWork{std::numeric_limits<double>::infinity()}, bestFloor = bestWork, spent{0};
    for (int round = 0; round < MinRounds || spent < BenchmarkTime; ++round) {
        const Seconds workTime = TimeOf(work, n), floorTime = TimeOf(floor, n);
        bestWork = std::min(bestWork, workTime);
        bestFloor = std::min(bestFloor, floorTime);
        spent += workTime + floorTime;
    }
    const double repetitions = static_cast<double>(n);
    const double ratio = bestWork / bestFloor;
    const bool isWithinLimit = ratio <= benchmark.limit.ratio;
    std::printf("%-28s %11s %11s %6.2f %5s %6.2f\n", benchmark.name.c_str(),
                Text(bestWork / repetitions).c_str(), Text(bestFloor / repetitions).c_str(),
                benchmark.limit.ratio, isWithinLimit ? "" : "ABOVE", ratio);
    std::fflush(stdout);
    return isWithinLimit;
}

// Returns the benchmarks that are above their limits.
std::vector<Benchmark> RunAll(const std::vector<Benchmark>& benchmarks) {
    std::vector<Benchmark> above;
    std::ranges::copy_if(benchmarks, std::back_inserter(above), std::not_fn(Run));
    return above;
}

}  // namespace

Registration::Registration(const char* name, SetUp work, SetUp floor, AtMost limit) {
    Benchmarks().push_back({name, work, floor, limit});
}

}  // namespace bench

int main(int count, char** arguments) {
    // Memory that one run has freed stays with the process: else the next one would mostly measure page
    // faults.
    mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
    mallopt(M_MMAP_THRESHOLD, 32 << 20);  // the largest value that it accepts

    const std::string_view wanted = count > 1 ? arguments[1] : "";
    std::vector<bench::Benchmark>& benchmarks = bench::Benchmarks();
    std::erase_if(benchmarks, [&](const auto& each) { return each.name.find(wanted) == each.name.npos; });
    std::sort(benchmarks.begin(), benchmarks.end(),
              [](const auto& a, const auto& b) { return a.name < b.name; });
    if (benchmarks.empty()) {
        std::fprintf(stderr, "No benchmark has such a name.\n");
        return 1;
    }
    std::printf("%-28s %11s %11s %6s %5s %6s\n", "benchmark", "cost", "floor", "limit", "", "ratio");
    std::vector<bench::Benchmark> above = bench::RunAll(benchmarks);
    for (int attempt = 1; attempt < bench::Attempts && !above.empty(); ++attempt) {
        std::this_thread::sleep_for(bench::Pause);
        above = bench::RunAll(above);
    }
    if (!above.empty())
        std::fprintf(stderr, "Above their limits: %zu of %zu.\n", above.size(), benchmarks.size());
    return !above.empty();
}
