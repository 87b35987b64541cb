#pragma once

#include <mutex>
#include <tuple>

#include "shader/graphics_programs.h"
#include "shader/key_table.h"
#include "shader/program_cache.h"

namespace BRIVO {

struct ProgramKey {
    u64 stageKey;          // the program's key in the runtime's cache
    u64 creationHash = 0;  // `StageSource::creationHash`, which `stageKey` leaves out

    u64 Whole() const { return stageKey ^ creationHash; }
};

// The compiled programs of a device for one graphics stage. They are kept until the device is destroyed.
template <class Record>
class CompiledShaderMap {
  public:
    // Returns the program under `key`: from this map, from `cache`, or made by `make`. Threads that need the
    // same program wait for the first thread. If that one fails, the next thread tries again.
    template <class Make>
    const SharedProgram<Record>& StoreCompiledShader(const ProgramCache& cache, u64 pipeline, ProgramKey key,
                                                     Make&& make) {
        Entry& entry = GetCompileOnceEntry(key);
        if (!entry.isReady.load(std::memory_order_acquire)) {
            // Held while the cache and the compiler are called, so that other threads wait for the program.
            const std::lock_guard lock(entry.mutex);
            if (!entry.isReady)
                entry.Keep([&] { return cache.LoadOrMake<Record>(pipeline, key.stageKey, make); });
        }
        return *entry.shared;
    }

    // Like `StoreCompiledShader`, but never compiles: returns null if neither this map nor `cache` has the
    // program.
    const SharedProgram<Record>* LookupCompiledShader(const ProgramCache& cache, u64 pipeline,
                                                      ProgramKey key) {
        Entry& entry = GetCompileOnceEntry(key);
        if (!entry.isReady.load(std::memory_order_acquire)) {
            const std::lock_guard lock(entry.mutex);
            if (!entry.isReady) {
                auto cached = cache.LoadProgramFromShaderCache<Record>(pipeline, key.stageKey);
                if (!cached.program) return nullptr;
                entry.Keep([&] { return std::move(*cached.program); });
            }
        }
        return &*entry.shared;
    }

  private:
    struct Entry {
        Entry() {}  // with a defaulted constructor, g++ would clear the whole object first

        std::mutex mutex;
        std::atomic<bool> isReady = false;
        std::optional<SharedProgram<Record>> shared;

        void Keep(std::invocable auto get) {
            shared.emplace(get);
            isReady.store(true, std::memory_order_release);
        }
    };

    Entry& GetCompileOnceEntry(ProgramKey key) {
        const std::lock_guard lock(mutex_);
        return entries_[key.Whole()];
    }

    std::mutex mutex_;  // guards entries_; held only for one lookup
    KeyTable<Entry> entries_;
};

// The graphics programs of a device, except for those of pipelines with a mesh shader. Such pipelines are
// compiled as a whole, so the maps of the mesh and amplification stages stay empty.
class CompiledShaders {
  public:
    template <class Record>
    CompiledShaderMap<Record>& Of() {
        return std::get<CompiledShaderMap<Record>>(maps_);
    }

  private:
    template <class... Records>
    using MapsOf = std::tuple<CompiledShaderMap<Records>...>;

    MapsOf<siblings::CompiledMsProgram, siblings::CompiledAsProgram, siblings::CompiledVsProgram,
           siblings::CompiledHsProgram, siblings::CompiledDsProgram, siblings::CompiledGsProgram,
           siblings::CompiledPreGsLinkProgram, siblings::CompiledPsProgram>
        maps_;
};

}  // namespace BRIVO
