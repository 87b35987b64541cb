#include <unistd.h>
#include <zlib.h>

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <unordered_map>

#include "bench/bench.h"
#include "shadercache/file_backed_cache.h"
#include "sim/machine.h"

namespace {

using namespace ShaderCache;

constexpr std::size_t EntryCount = 10000;
constexpr std::size_t EntrySize = 8192;
constexpr DeviceIdentifier Device{0x1234, 0x0A, {0, 2, 0}};

// Much like a compiled program: instructions of 16 bytes from a small vocabulary, with registers that vary.
Buffer MakeProgram(u32 seed) {
    std::mt19937 random(seed);
    std::array<u64, 16> operations;
    std::mt19937_64 vocabulary(7);
    for (u64& operation : operations) operation = vocabulary();

    Buffer program(EntrySize);
    for (std::size_t at = 0; at < EntrySize; at += 16) {
        const u64 registers = u64{random() % 64} << 8 | u64{random() % 64} << 24 | u64{random() % 16} << 40;
        std::memcpy(program.Data() + at, &operations[random() % operations.size()], 8);
        std::memcpy(program.Data() + at + 8, &registers, 8);
    }
    return program;
}

Key KeyOf(u64 number) {
    Hash256 content = {};
    std::memcpy(content.bytes.data(), &number, sizeof number);
    return Key(content);
}

// Returns the entries' numbers in an order that no prefetcher foresees.
u64 Scattered(u64 i) {
    return i * 7919 % EntryCount;
}

std::shared_ptr<IShaderCache> OpenCache() {
    auto cache = std::make_shared<ShaderCacheFileBacked>(Device, ApiClient::D3D12, ShaderCacheConfig());
    cache->Initialize("benchmark", "C:\\cache");
    return cache;
}

// A machine with a filled cache, for the benchmarks that only read it.
struct FilledCache {
    sim::Machine machine;
    std::filesystem::path path;

    FilledCache() {
        const auto cache = OpenCache();
        for (u32 i = 0; i < EntryCount; ++i) cache->Store(KeyOf(i), MakeProgram(i));
        path = std::filesystem::directory_iterator(machine.DriveC() / "cache")->path();
    }
};

const FilledCache& Filled() {
    static const FilledCache filled;
    return filled;
}

bench::Subject OpenFilledCache() {
    Filled();
    return {.run = [](std::size_t n) {
        while (n--) OpenCache();
    }};
}

bench::Subject ReadAndInflate() {
    return {.run = [path = Filled().path](std::size_t n) {
        std::vector<u8> program(EntrySize);
        while (n--) {
            std::ifstream file(path, std::ios::binary);
            std::vector<u8> image(std::filesystem::file_size(path));
            file.read(reinterpret_cast<char*>(image.data()), static_cast<std::streamsize>(image.size()));
            for (std::size_t at = sizeof(CacheFileHeader); at < image.size();) {
                ShaderHeader header;
                std::memcpy(&header, &image[at], sizeof header);
                at += sizeof header;
                uLongf size = program.size();
                uncompress(program.data(), &size, &image[at + CompressedRecordOverhead], header.storedSize);
                at += header.recordSize;
            }
        }
    }};
}

bench::Subject FindEntries() {
    Filled();
    return {.run = [cache = OpenCache(), found = std::make_shared<Buffer>()](std::size_t n) {
        for (std::size_t i = 0; i < n; ++i) {
            cache->Find(KeyOf(Scattered(i)), *found);
            bench::DoNotOptimize(found->Data());
        }
    }};
}

bench::Subject FindInMap() {
    auto map = std::make_shared<std::unordered_map<Key, std::vector<u8>, ShortHashOfKey, SameShortHash>>();
    for (u32 i = 0; i < EntryCount; ++i) {
        const Buffer program = MakeProgram(i);
        map->try_emplace(KeyOf(i), program.Bytes().begin(), program.Bytes().end());
    }
    return {.run = [map](std::size_t n) {
        for (std::size_t i = 0; i < n; ++i) {
            const std::vector<u8> found = map->find(KeyOf(Scattered(i)))->second;
            bench::DoNotOptimize(found.data());
        }
    }};
}

// Many different programs: a processor's branch prediction soon learns a single one.
std::vector<Buffer> MakePrograms(std::size_t count) {
    std::vector<Buffer> programs;
    for (u32 i = 0; i < count; ++i) programs.push_back(MakeProgram(i));
    return programs;
}

bench::Subject StoreEntries() {
    struct State {
        sim::Machine machine;
        std::shared_ptr<IShaderCache> cache;
        std::vector<Buffer> programs;
    };
    auto state = std::make_shared<State>();
    return {.run =
                [=](std::size_t n) {
                    for (std::size_t i = 0; i < n; ++i)
                        state->cache->Store(KeyOf(i), std::move(state->programs[i]));
                },
            .prepare =
                [=](std::size_t n) {
                    state->cache.reset();
                    std::filesystem::remove_all(state->machine.DriveC() / "cache");
                    state->cache = OpenCache();
                    state->programs = MakePrograms(n);
                }};
}

bench::Subject DeflateAndWrite() {
    struct State {
        std::FILE* file = std::tmpfile();
        Deflater deflater;
        std::vector<Buffer> programs;
        ~State() { std::fclose(file); }
    };
    auto state = std::make_shared<State>();
    return {.run =
                [=](std::size_t) {
                    std::vector<u8> stream;
                    off_t end = 0;
                    for (const Buffer& program : state->programs) {
                        stream.clear();
                        state->deflater.Append(program.Bytes(), stream);
                        end += pwrite(fileno(state->file), stream.data(), stream.size(), end);
                    }
                },
            .prepare =
                [=](std::size_t n) {
                    if (ftruncate(fileno(state->file), 0) != 0) std::abort();
                    state->programs = MakePrograms(n);
                }};
}

BENCHMARK_AGAINST_FLOOR("cache.open", OpenFilledCache, ReadAndInflate, bench::NoLimit);
BENCHMARK_AGAINST_FLOOR("cache.find", FindEntries, FindInMap, bench::NoLimit);
BENCHMARK_AGAINST_FLOOR("cache.store", StoreEntries, DeflateAndWrite, bench::NoLimit);

}  // namespace
