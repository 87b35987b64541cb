#include "shadercache/file_format.h"

#include <algorithm>

#include "base/bytes.h"
#include "shadercache/checksum.h"
#include "shadercache/errors.h"
#include "shadercache/inflater.h"

namespace ShaderCache {

bool CacheFileHeader::IsCompatible(const DeviceIdentifier& current, bool compareBuildStamp) const {
    return magic == Magic && device == current && (!compareBuildStamp || buildStamp == ThisBuild);
}

namespace {

// The offset of the `RecordSizes` in a record.
std::size_t SizesOffset(BufferType type) {
    return type == BufferType::Compressed ? sizeof(u64) : 0;
}

}  // namespace

EncodedEntry::EncodedEntry(const Key& key, std::span<const u8> data, Deflater* deflater) {
    const BufferType type = deflater != nullptr ? BufferType::Compressed : BufferType::Raw;
    const std::size_t sizesAt = sizeof(ShaderHeader) + SizesOffset(type),
                      dataAt = sizesAt + sizeof(RecordSizes);
    block_.resize(dataAt);
    if (deflater != nullptr) {
        base::Store<u64>(block_.data(), sizeof(ShaderHeader), data.size());
        deflater->Append(data, block_);
    } else {
        block_.insert(block_.end(), data.begin(), data.end());
    }
    const u64 storedSize = block_.size() - dataAt;
    base::Store<RecordSizes>(block_.data(), sizesAt, {.data = storedSize});
    base::Store<ShaderHeader>(block_.data(), 0,
                              {.key = key,
                               .recordSize = RecordSize(),
                               .type = type,
                               .storedSize = type == BufferType::Compressed ? storedSize : 0,
                               .checksum = ChecksumOf(data)});
}

void EncodedEntry::PadRecord(u64 recordSize) {
    const auto type = base::Load<BufferType>(block_.data(), offsetof(ShaderHeader, type));
    const std::size_t sizesAt = sizeof(ShaderHeader) + SizesOffset(type);
    base::Store<u64>(block_.data(), sizesAt + offsetof(RecordSizes, padding), recordSize - RecordSize());
    base::Store<u64>(block_.data(), offsetof(ShaderHeader, recordSize), recordSize);
    block_.resize(sizeof(ShaderHeader) + recordSize);
}

void EncodedEntry::SetGeneration(u32 generation) {
    base::Store<u32>(block_.data(), offsetof(ShaderHeader, generation), generation);
}

// Removes the entries before it writes the header: entries of another build must never follow this build's
// header.
void RewriteHeader(CacheFile& file, const DeviceIdentifier& device) {
    const CacheFileHeader header{.device = device};
    file.SetEndOfFile(sizeof header);
    file.Write(0, {reinterpret_cast<const u8*>(&header), sizeof header});
}

void MarkEntryDead(CacheFile& file, u64 entryOffset) {
    const u8 flags = ShaderHeader::Dead;
    file.Write(entryOffset + offsetof(ShaderHeader, flags), {&flags, sizeof flags});
}

void StampEntry(CacheFile& file, u64 entryOffset, u32 generation) {
    const auto bytes = std::bit_cast<std::array<u8, sizeof generation>>(generation);
    file.Write(entryOffset + offsetof(ShaderHeader, generation), bytes);
}

namespace {

// The maximum size of all uncompressed data in a file. Programs take a few times their compressed size; a
// file that claims much more would only fill the memory of every process that opens it.
u64 MaxData(u64 fileSize) {
    constexpr u64 Ratio = 16, AlwaysAllowed = 64 << 20;
    return std::max(fileSize * Ratio, AlwaysAllowed);
}

StoredEntry ReadEntry(std::span<const u8> file, u64 offset, u64 maxData, Inflater& inflater) {
    const std::span<const u8> rest = file.subspan(offset);
    if (rest.size() <= sizeof(ShaderHeader)) {
        throw DeserializationErrorException("Shader header or shader blob corrupted!");
    }
    StoredEntry entry{.header = base::Load<ShaderHeader>(rest.data()), .offset = offset};
    const BufferType type = entry.header.type;
    if (type != BufferType::Raw && type != BufferType::Compressed) {
        throw DeserializationErrorException("Unknow BufferType, shader header corrupted!");
    }

    const u64 recordSize = entry.header.recordSize, dataAt = SizesOffset(type) + sizeof(RecordSizes);
    const auto require = [type](bool isSound) {
        if (isSound) return;
        throw DeserializationErrorException(type == BufferType::Raw ? "Raw buffer corrupted!"
                                                                    : "Compressed buffer corrupted!");
    };
    require(recordSize <= rest.size() - sizeof(ShaderHeader) && recordSize >= dataAt);
    const std::span<const u8> record = rest.subspan(sizeof(ShaderHeader), recordSize);
    const auto sizes = base::Load<RecordSizes>(record.data(), SizesOffset(type));
    require(sizes.data <= recordSize - dataAt && sizes.padding == recordSize - dataAt - sizes.data);

    const std::span<const u8> data = record.subspan(dataAt, sizes.data);
    const u64 size = type == BufferType::Raw ? sizes.data : base::Load<u64>(record.data());
    require(size <= maxData);
    entry.data = type == BufferType::Raw ? Buffer(data) : inflater.Uncompress(data, size);
    return entry;
}

std::size_t CountIntact(const std::vector<StoredEntry>& entries) {
    std::vector<std::span<const u8>> data;
    for (const StoredEntry& entry : entries) data.push_back(entry.data.Bytes());
    const std::vector<u64> checksums = ChecksumsOf(data);
    std::size_t count = 0;
    while (count < entries.size() && entries[count].header.checksum == checksums[count]) ++count;
    return count;
}

}  // namespace

FileContents ReadEntries(std::span<const u8> file) {
    FileContents contents;
    std::vector<StoredEntry>& entries = contents.entries;
    Inflater inflater;
    u64 maxData = MaxData(file.size());
    try {
        for (; contents.end < file.size(); contents.end = entries.back().End()) {
            entries.push_back(ReadEntry(file, contents.end, maxData, inflater));
            maxData -= entries.back().data.Size();
        }
    } catch (const SerializableStructureException& error) {
        contents.damage = error.what();
    }
    // The checksums are computed last, because computing many together takes much less time.
    const std::size_t intact = CountIntact(entries);
    if (intact < entries.size()) {
        contents.end = entries[intact].offset;
        contents.damage.clear();
        entries.resize(intact);
    }
    return contents;
}

std::string CheckFileHeader(std::span<const u8> file, const DeviceIdentifier& device,
                            bool compareBuildStamp) {
    if (file.size() < sizeof(CacheFileHeader)) return "Cache file header corrupted!";
    if (!base::Load<CacheFileHeader>(file.data()).IsCompatible(device, compareBuildStamp)) {
        return "Inconsistent data found!";
    }
    return {};
}

}  // namespace ShaderCache
