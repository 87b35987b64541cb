#pragma once

#include <atomic>
#include <utility>

#include "ddi/callbacks.h"
#include "ddi/version.h"
#include "shader/program_checks.h"

namespace BRIVO {

class DiskProgramCache;

// One device's access to the runtime's cache of compiled programs, which outlives the process. If the cache
// fails, the program is compiled.
class ProgramCache {
  public:
    ProgramCache(u64 runtimeDevice, ddi::DdiVersion version, bool isInstrumented,
                 DiskProgramCache* disk = nullptr)
        : runtimeDevice_(runtimeDevice),
          isEnabled_(IsShaderCacheEnabledFor(version, isInstrumented)),
          disk_(disk) {}

    // The runtime may hand over its callbacks at any time. Null removes them.
    void SetCallbacks(const ddi::ShaderCacheCallbacks* callbacks);

    template <class T>
    struct LoadResult {
        std::optional<Program<T>> program;
        bool isMissing = false;  // the cache works, but has no usable program: a new one should be stored
    };
    // `pipeline` is the runtime's handle of the pipeline state that the program is for, or 0.
    template <class T>
    LoadResult<T> LoadProgramFromShaderCache(u64 pipeline, u64 key) const {
        Value value;
        const HRESULT result = LoadProgramFromRuntimeCache(pipeline, key, value);
        LoadResult<T> loaded{result == S_OK ? DeserializeStageDescs<T>(value.bytes) : std::nullopt};
        if (loaded.program && !IsUsable(loaded.program->record)) loaded.program.reset();
        loaded.isMissing = !loaded.program && (result == S_OK || result == DXGI_ERROR_NOT_FOUND);
        return loaded;
    }
    // Like `LoadProgramFromShaderCache`, but without a copy: passes the program, unchecked, to `use`, which
    // returns whether it is usable. Returns false if the program is not usable or the cache has none.
    template <class T, class Use>
    bool VisitProgram(u64 pipeline, u64 key, Use&& use) const {
        Value value;
        T program{};
        return LoadProgramFromRuntimeCache(pipeline, key, value) == S_OK &&
               ViewStageDescs(value.bytes, program) && use(std::as_const(program));
    }
    template <class T>
    void StoreProgramInShaderCache(u64 pipeline, u64 key, const T& program) const {
        static_cast<void>(
            Guard([&] { StoreProgramToRuntimeCache(pipeline, key, SerializeStageDescs(program)); }));
    }

    // Returns the program from the cache. If there is none, calls `make` and stores what that returns.
    template <class T, class Make>
    Program<T> LoadOrMake(u64 pipeline, u64 key, Make&& make) const {
        LoadResult<T> cached = LoadProgramFromShaderCache<T>(pipeline, key);
        if (cached.program) return std::move(*cached.program);
        Program<T> program = make();
        if (cached.isMissing) StoreProgramInShaderCache(pipeline, key, program.record);
        return program;
    }

  private:
    // Old runtimes have no shader cache, and an instrumentation tool needs to see every kernel compiled.
    static bool IsShaderCacheEnabledFor(ddi::DdiVersion version, bool isInstrumented) {
        return version.HasShaderCache() && !isInstrumented;
    }

    // Most programs fit into `small`, and are loaded with one call.
    struct Value {
        u8 small[4096];
        std::vector<u8> large;
        std::span<const u8> bytes;
    };
    HRESULT LoadProgramFromRuntimeCache(u64 pipeline, u64 key, Value& value) const;
    void StoreProgramToRuntimeCache(u64 pipeline, u64 key, std::span<const u8> value) const;

    u64 runtimeDevice_;
    bool isEnabled_;
    DiskProgramCache* disk_;
    std::atomic<decltype(ddi::ShaderCacheCallbacks::Find)> find_ = nullptr;
    std::atomic<decltype(ddi::ShaderCacheCallbacks::Store)> store_ = nullptr;
};

// Kernel sets go to the driver's own disk cache, not to the runtime's.
template <>
ProgramCache::LoadResult<KernelSet> ProgramCache::LoadProgramFromShaderCache(u64 pipeline, u64 key) const;
template <>
void ProgramCache::StoreProgramInShaderCache(u64 pipeline, u64 key, const KernelSet& program) const;

}  // namespace BRIVO
