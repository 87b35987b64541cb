#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

#include "shadercache/buffer.h"
#include "shadercache/build_stamp.h"
#include "shadercache/cache_file.h"
#include "shadercache/deflater.h"
#include "shadercache/device_identifier.h"
#include "shadercache/key.h"

// The format of a cache file: its header, then the entries, one directly after the other. An entry is a
// header of its own and a record with the data, raw or compressed. All integers are little-endian.

namespace ShaderCache {

struct [[gnu::packed]] CacheFileHeader {
    static constexpr u32 Magic = 0x4353584F;  // "OXSC"

    u32 magic = Magic;
    DeviceIdentifier device;
    BuildStamp buildStamp = ThisBuild;

    bool IsCompatible(const DeviceIdentifier& current, bool compareBuildStamp) const;
};
static_assert(sizeof(CacheFileHeader) == 26);

enum class BufferType : u8 { Raw = 0, Compressed = 1 };

struct [[gnu::packed]] ShaderHeader {
    static constexpr u8 Dead = 1;

    Key key;
    u32 generation = 0;
    u64 recordSize = 0;
    BufferType type = BufferType::Raw;
    u64 storedSize = 0;  // the size of compressed data; 0 if the data is raw
    u8 flags = 0;
    u64 checksum = 0;  // of the uncompressed data; leaves out up to three bytes at its end
};
static_assert(sizeof(ShaderHeader) == 70 && offsetof(ShaderHeader, generation) == 40 &&
              offsetof(ShaderHeader, flags) == 61);

// A record is these two sizes, the data and the padding. A compressed record begins with the uncompressed
// size of its data (u64), before these.
struct [[gnu::packed]] RecordSizes {
    u64 padding = 0;  // the number of zeros after the data
    u64 data = 0;
};

inline constexpr u64 CompressedRecordOverhead = sizeof(u64) + sizeof(RecordSizes);

// An entry as it is written to the file: header and record in one block, for one write.
class EncodedEntry {
  public:
    // With a deflater the record is compressed, else it is raw.
    EncodedEntry(const Key& key, std::span<const u8> data, Deflater* deflater);

    u64 RecordSize() const { return block_.size() - sizeof(ShaderHeader); }
    // Extends the record to this size with zero bytes.
    void PadRecord(u64 recordSize);
    void SetGeneration(u32 generation);
    std::span<const u8> Bytes() const { return block_; }

  private:
    std::vector<u8> block_;
};

// Removes all entries and writes the header of this build.
void RewriteHeader(CacheFile& file, const DeviceIdentifier& device);

// These overwrite one field of an entry in the file: its flags or its generation.
void MarkEntryDead(CacheFile& file, u64 entryOffset);
void StampEntry(CacheFile& file, u64 entryOffset, u32 generation);

// An entry found in a file.
struct StoredEntry {
    ShaderHeader header;
    u64 offset;  // of its header
    Buffer data;

    bool IsDead() const { return (header.flags & ShaderHeader::Dead) != 0; }
    u64 End() const { return offset + sizeof(ShaderHeader) + header.recordSize; }
};

struct FileContents {
    std::vector<StoredEntry> entries;   // all before the first damaged one
    u64 end = sizeof(CacheFileHeader);  // where they end; the size of the file if nothing is damaged
    std::string damage;                 // the error there; empty if there is none, or only a wrong checksum
};

// Reads the entries of a file. Ignores the file's header, so it may be of any device and build.
FileContents ReadEntries(std::span<const u8> file);

// Returns why the file is not one of this device and build, or an empty text if it is.
std::string CheckFileHeader(std::span<const u8> file, const DeviceIdentifier& device, bool compareBuildStamp);

}  // namespace ShaderCache
