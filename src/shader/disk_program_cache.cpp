#include "shader/disk_program_cache.h"

#include "base/bytes.h"

namespace BRIVO {

namespace {

ShaderCache::Key DiskKeyOf(u64 setKey) {
    ShaderCache::Hash256 block{};
    base::Store<u64>(block.bytes.data(), 0, setKey);
    return ShaderCache::Key(block);
}

}  // namespace

std::optional<Program<KernelSet>> DiskProgramCache::LoadProgramFromDiskCache(u64 setKey) {
    OpenShaderCacheForDevice(slot_, adapter_);
    ShaderCache::Buffer value;
    if (!FindInShaderCache(slot_, DiskKeyOf(setKey), value)) return std::nullopt;
    return DeserializeStageDescs<KernelSet>(value.Bytes());
}

void DiskProgramCache::StoreProgramToDiskCache(u64 setKey, const KernelSet& set) {
    static_cast<void>(Guard([&] {
        OpenShaderCacheForDevice(slot_, adapter_);
        if (IsShaderCacheAvailable(slot_))
            StoreInShaderCache(slot_, DiskKeyOf(setKey), ShaderCache::Buffer(SerializeStageDescs(set)));
    }));
}

}  // namespace BRIVO
