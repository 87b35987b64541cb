#include "shader/program_cache.h"

#include "shader/disk_program_cache.h"

namespace BRIVO {

void ProgramCache::SetCallbacks(const ddi::ShaderCacheCallbacks* callbacks) {
    const ddi::ShaderCacheCallbacks given = callbacks != nullptr ? *callbacks : ddi::ShaderCacheCallbacks{};
    find_ = given.Find;
    store_ = given.Store;
}

HRESULT ProgramCache::LoadProgramFromRuntimeCache(u64 pipeline, u64 key, Value& value) const {
    const auto find = find_.load();
    if (!isEnabled_ || find == nullptr) return E_NOTIMPL;
    u64 length = sizeof value.small;
    const HRESULT result = find(runtimeDevice_, pipeline, 0, &key, sizeof key, value.small, &length);
    if (result != DXGI_ERROR_MORE_DATA) {
        value.bytes = {value.small, std::min<u64>(length, sizeof value.small)};
        return result;
    }
    return Guard([&] {
        value.large.resize(length);
        if (find(runtimeDevice_, pipeline, 0, &key, sizeof key, value.large.data(), &length) != S_OK) {
            throw Exception(E_FAIL);
        }
        value.bytes = {value.large.data(), std::min<u64>(length, value.large.size())};
    });
}

void ProgramCache::StoreProgramToRuntimeCache(u64 pipeline, u64 key, std::span<const u8> value) const {
    const auto store = store_.load();
    if (isEnabled_ && store != nullptr) {
        store(runtimeDevice_, pipeline, 0, &key, sizeof key, value.data(), value.size());
    }
}

template <>
ProgramCache::LoadResult<KernelSet> ProgramCache::LoadProgramFromShaderCache(u64, u64 key) const {
    LoadResult<KernelSet> loaded{disk_ != nullptr ? disk_->LoadProgramFromDiskCache(key) : std::nullopt};
    loaded.isMissing = !loaded.program;
    return loaded;
}

template <>
void ProgramCache::StoreProgramInShaderCache(u64, u64 key, const KernelSet& program) const {
    if (disk_ != nullptr) disk_->StoreProgramToDiskCache(key, program);
}

}  // namespace BRIVO
