#include "shader/dxbc_container.h"

#include "base/bytes.h"
#include "base/failure.h"

namespace BRIVO {

namespace {

struct ContainerHeader {
    char magic[4];
    u8 gap4[24];
    u32 chunkCount;  // their offsets follow
};

struct ChunkHeader {
    u32 tag;
    u32 size;
};

struct TokenHeader {
    u32 version;
    u32 length;  // in 32-bit tokens, including this header
};

std::span<const u8> FindCodeChunk(std::span<const u8> container) {
    if (const std::optional<DxbcChunkIndex> index = IndexDxbcChunks(container)) {
        for (const char* tag : {"SHDR", "SHEX", "DXIL"}) {
            if (const auto* chunk = FindDxbcChunk(*index, tag)) return *chunk;
        }
    }
    return {};
}

}  // namespace

std::optional<DxbcChunkIndex> IndexDxbcChunks(std::span<const u8> container) {
    const auto holds = [&](u64 offset, u64 size) { return offset + size <= container.size(); };
    if (!holds(0, sizeof(ContainerHeader))) return std::nullopt;
    const auto header = base::Load<ContainerHeader>(container.data());
    if (std::memcmp(header.magic, "DXBC", 4) != 0 ||
        !holds(sizeof header, u64{header.chunkCount} * sizeof(u32)))
        return std::nullopt;

    DxbcChunkIndex index;
    for (u64 i = 0; i < header.chunkCount; ++i) {
        const u64 offset = base::Load<u32>(container.data(), sizeof header + i * sizeof(u32));
        if (!holds(offset, sizeof(ChunkHeader))) return std::nullopt;
        const auto chunk = base::Load<ChunkHeader>(container.data(), offset);
        if (!holds(offset + sizeof chunk, chunk.size)) return std::nullopt;
        index[chunk.tag] = container.subspan(offset + sizeof chunk, chunk.size);
    }
    return index;
}

const std::span<const u8>* FindDxbcChunk(const DxbcChunkIndex& index, const char* tag) {
    const auto found = index.find(base::Load<u32>(tag));
    return found != index.end() ? &found->second : nullptr;
}

std::vector<u32> ReadDxbcShaderChunk(std::span<const u8> container) {
    const std::span<const u8> chunk = FindCodeChunk(container);
    if (chunk.size() < sizeof(TokenHeader)) throw Exception(E_INVALIDARG);
    const auto header = base::Load<TokenHeader>(chunk.data());
    const u64 size = u64{header.length} * sizeof(u32);
    if (size < sizeof header || size > chunk.size()) throw Exception(E_INVALIDARG);
    std::vector<u32> tokens(header.length);
    std::memcpy(tokens.data(), chunk.data(), size);
    // The application may have changed the container meanwhile: keeps the header that was checked.
    base::Store<TokenHeader>(tokens.data(), 0, header);
    return tokens;
}

}  // namespace BRIVO
