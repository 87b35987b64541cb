#pragma once

#include <benchmark/benchmark.h>

#include <cstddef>
#include <functional>
#include <limits>

// A benchmark compares work with its floor, the least that any implementation would have to do: the bare
// stores, the bare copy, the bare file read. The ratio of the two holds on any machine; a time does not.
//
//     Subject EmitDraws() {
//         auto buffer = std::make_shared<CommandBuffer>();  // set up once, not measured
//         return {.run = [=](std::size_t n) { while (n--) buffer->Draw(3); },
//                 .prepare = [=](std::size_t) { buffer->Reset(); }};
//     }
//     BENCHMARK_AGAINST_FLOOR("memory.emit", EmitDraws, BareStores, bench::AtMost{1.5});

namespace bench {

using benchmark::ClobberMemory;
using benchmark::DoNotOptimize;

struct Subject {
    std::function<void(std::size_t n)> run;           // measured: n repetitions
    std::function<void(std::size_t n)> prepare = {};  // before every run, not measured
};

using SetUp = Subject (*)();

// The largest ratio that passes: about 15 % above the slowest of nine runs on an idle machine.
struct AtMost {
    double ratio;
};
inline constexpr AtMost NoLimit{std::numeric_limits<double>::infinity()};  // only prints the ratio

struct Registration {
    Registration(const char* name, SetUp work, SetUp floor, AtMost limit);
};

}  // namespace bench

#define BENCHMARK_AGAINST_FLOOR(...) BENCHMARK_AGAINST_FLOOR_AT(__COUNTER__, __VA_ARGS__)
#define BENCHMARK_AGAINST_FLOOR_AT(id, ...) BENCHMARK_AGAINST_FLOOR_AS(id, __VA_ARGS__)
#define BENCHMARK_AGAINST_FLOOR_AS(id, ...) \
    static const bench::Registration benchmarkRegistration##id(__VA_ARGS__)
