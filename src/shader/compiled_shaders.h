#pragma once

#include <mutex>
#include <shared_mutex>
#include <tuple>
#include <unordered_map>

#include "shader/program_cache.h"

namespace BRIVO {

// The programs of one stage that a device has, by their stage key. They stay as long as the device does.
template <class Record>
class CompiledShaderMap {
  public:
    // The program under `key`: from this map, from `cache`, or made by `make`. One thread looks for it and
    // makes it; who wants the same program meanwhile waits. When that fails, the next one tries again.
    template <class Make>
    const Program<Record>& StoreCompiledShader(const ProgramCache& cache, u64 pipeline, u64 key,
                                               Make&& make) {
        Entry& entry = EntryOf(key);
        if (!entry.isReady.load(std::memory_order_acquire)) {
            // Held while the cache and the compiler are called: that is what the others wait for.
            const std::lock_guard lock(entry.mutex);
            if (!entry.isReady) entry.Keep(cache.LoadOrMake<Record>(pipeline, key, std::forward<Make>(make)));
        }
        return entry.program;
    }

    // The same for those who only want to know whether there is one.
    std::optional<Program<Record>> LookupCompiledShader(const ProgramCache& cache, u64 pipeline, u64 key) {
        Entry& entry = EntryOf(key);
        if (!entry.isReady.load(std::memory_order_acquire)) {
            const std::lock_guard lock(entry.mutex);
            if (!entry.isReady) {
                auto cached = cache.LoadProgramFromShaderCache<Record>(pipeline, key);
                if (!cached.program) return std::nullopt;
                entry.Keep(std::move(*cached.program));
            }
        }
        return entry.program;
    }

  private:
    struct Entry {
        std::mutex mutex;
        std::atomic<bool> isReady = false;
        Program<Record> program;  // never changed once it is ready

        void Keep(Program<Record>&& made) {
            program = std::move(made);
            isReady.store(true, std::memory_order_release);
        }
    };

    Entry& EntryOf(u64 key) {
        {
            const std::shared_lock lock(mutex_);
            if (const auto found = entries_.find(key); found != entries_.end()) return found->second;
        }
        const std::lock_guard lock(mutex_);
        return entries_[key];
    }

    std::shared_mutex mutex_;
    std::unordered_map<u64, Entry> entries_;
};

// All shared programs of a device. Pipeline states with a mesh shader are compiled as a whole and share
// nothing.
class CompiledShaders {
  public:
    template <class Record>
    CompiledShaderMap<Record>& Of() {
        return std::get<CompiledShaderMap<Record>>(maps_);
    }

  private:
    template <class... Records>
    using MapsOf = std::tuple<CompiledShaderMap<Records>...>;

    MapsOf<siblings::CompiledVsProgram, siblings::CompiledHsProgram, siblings::CompiledDsProgram,
           siblings::CompiledGsProgram, siblings::CompiledPreGsLinkProgram, siblings::CompiledPsProgram,
           siblings::CompiledCsProgram>
        maps_;
};

}  // namespace BRIVO
