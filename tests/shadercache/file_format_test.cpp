#include "shadercache/file_format.h"

#include <gmock/gmock.h>

#include "platform/memory.h"
#include "shadercache/checksum.h"
#include "shadercache/errors.h"
#include "shadercache/inflater.h"
#include "shadercache/location.h"
#include "tests/shadercache/fixture.h"

namespace ShaderCache {
namespace {

std::string Hexadecimal(std::span<const u8> bytes) {
    std::string text;
    for (const u8 byte : bytes) text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

TEST(FileFormatTest, HeaderHasExactlyTheseBytes) {
    CacheFileHeader header{.device = Device};
    std::ranges::copy(std::string_view("Mar 32023095809"), header.buildStamp.begin());
    EXPECT_EQ(Hexadecimal({reinterpret_cast<const u8*>(&header), sizeof header}),
              "4f585343"
              "3412"
              "0a00"
              "00"
              "02"
              "00"
              "4d6172203332303233303935383039");
}

TEST(FileFormatTest, EntriesHaveExactlyTheseBytes) {
    const Key key = KeyOf(1);
    const std::string keyBytes = Hexadecimal({reinterpret_cast<const u8*>(&key), sizeof key});
    const std::string checksum = "ab7bc08942f9e879";  // of "abcd"
    Deflater deflater;

    const EncodedEntry raw(key, BytesOf("abcd").Bytes(), nullptr);
    EXPECT_EQ(Hexadecimal(raw.Bytes()), keyBytes +
                                            "00000000"
                                            "1400000000000000"
                                            "00"
                                            "0000000000000000"
                                            "00" +
                                            checksum +
                                            "0000000000000000"
                                            "0400000000000000"
                                            "61626364");

    EncodedEntry compressed(key, BytesOf("abcd").Bytes(), &deflater);
    compressed.PadRecord(40);
    compressed.SetGeneration(7);
    EXPECT_EQ(Hexadecimal(compressed.Bytes()), keyBytes +
                                                   "07000000"
                                                   "2800000000000000"
                                                   "01"
                                                   "0c00000000000000"
                                                   "00" +
                                                   checksum +
                                                   "0400000000000000"
                                                   "0400000000000000"
                                                   "0c00000000000000"
                                                   "78014b4c4a4e010003d8018b"
                                                   "00000000");
}

TEST(FileFormatTest, ChecksumsCoverWholeWordsAloneOrSideBySide) {
    EXPECT_EQ(ChecksumOf({}), 0x71374491B5C0FBCFu);
    EXPECT_EQ(ChecksumOf(BytesOf("abc").Bytes()), 0x71374491B5C0FBCFu);
    EXPECT_EQ(ChecksumOf(BytesOf("abcde").Bytes()), 0x79E8F94289C07BABu);

    std::vector<Buffer> data;
    for (u64 i = 0; i < 37; ++i) data.push_back(DataOf(i, i * i % 101));
    std::vector<std::span<const u8>> texts;
    std::vector<u64> expected;
    for (const Buffer& each : data) {
        texts.push_back(each.Bytes());
        expected.push_back(ChecksumOf(each.Bytes()));
    }
    EXPECT_EQ(ChecksumsOf(texts), expected);
}

TEST(FileFormatTest, AStreamIsInflatedCompletelyOrNotAtAll) {
    const Buffer data = DataOf(1, 100);
    std::vector<u8> stream;
    Deflater().Append(data.Bytes(), stream);
    stream.push_back(0);
    Inflater inflater;
    const auto inflate = [&](std::size_t length) {
        return inflater.Uncompress({stream.data(), length}, 100);
    };
    EXPECT_THROW(inflate(stream.size()), SerializationErrorUncompressException) << "a byte is left over";
    EXPECT_THROW(inflate(stream.size() - 2), SerializationErrorUncompressException);
    EXPECT_EQ(inflate(stream.size() - 1), data);
}

TEST(FileFormatTest, FourGibibytesAreTooManyToCompress) {
    constexpr std::size_t Size = std::size_t{4} << 30;
    void* const unreadable = platform::ReserveMemory(Size);
    std::vector<u8> stream;
    EXPECT_THROW(Deflater().Append({static_cast<const u8*>(unreadable), Size}, stream),
                 SerializationErrorCompressionException);
    platform::ReleaseMemory(unreadable, Size);
}

TEST(FileFormatTest, HashesHaveTextForms) {
    const Hash256 content = Hash256::FromString("00ff10");
    EXPECT_EQ(content.ToString(), "00ff10" + std::string(58, '0'));
    EXPECT_EQ(Hash64::FromString("ff"), Hash64{0xFF00000000000000});
    EXPECT_EQ(Hash64{0x1A}.ToString(), "000000000000001a");
    EXPECT_EQ(Key::FromString(content.ToString()), Key(content));
    EXPECT_EQ(Key().shortHash, Hash64{0});
    EXPECT_NE(Key(Hash256{}).shortHash, Hash64{0}) << "the hash of 32 zero bytes";
}

TEST(FileFormatTest, DevicesAreOrderedByPciFunctionFirst) {
    const DeviceIdentifier low{0xFFFF, 0xFFFF, {0xFF, 0xFF, 0}}, high{0, 0, {0, 0, 1}};
    EXPECT_LT(low, high);
    EXPECT_LT((DeviceIdentifier{9, 1, {}}), (DeviceIdentifier{1, 2, {}}));
    EXPECT_EQ(PciBusAddress::FromPackedValue(0xFF030201).ToString(), "1.2.3");
}

FileContents ReadCacheFile(std::span<const u8> file, const DeviceIdentifier& device, bool compareBuildStamp) {
    const std::string damage = CheckFileHeader(file, device, compareBuildStamp);
    return damage.empty() ? ReadEntries(file) : FileContents{.damage = damage};
}

struct Damage {
    const char* name;
    std::function<void(std::vector<u8>&)> make;
    const char* verdict;
    std::size_t entriesBefore;
};

// Damages the header of the file, or the second of its two entries.
TEST(FileFormatTest, DamageIsFoundWhereverItIs) {
    Deflater deflater;
    const CacheFileHeader header{.device = Device};
    for (const bool isRaw : {true, false}) {
        std::vector<u8> sound(reinterpret_cast<const u8*>(&header), reinterpret_cast<const u8*>(&header + 1));
        std::size_t second = 0;
        for (const u64 number : {1, 2}) {
            second = sound.size();
            const EncodedEntry entry(KeyOf(number), DataOf(number, 100).Bytes(), isRaw ? nullptr : &deflater);
            sound.insert(sound.end(), entry.Bytes().begin(), entry.Bytes().end());
        }
        const std::size_t record = second + sizeof(ShaderHeader), sizes = record + (isRaw ? 0 : 8);
        const auto set = [](std::size_t offset, u64 value) {
            return [=](std::vector<u8>& file) { std::memcpy(&file[offset], &value, sizeof value); };
        };
        const char* recordDamage = isRaw ? "Raw buffer corrupted!" : "Compressed buffer corrupted!";
        const Damage damages[] = {
            {"none", [](auto&) {}, "", 2},
            {"file header cut", [](auto& file) { file.resize(25); }, "Cache file header corrupted!", 0},
            {"magic", [](auto& file) { ++file[0]; }, "Inconsistent data found!", 0},
            {"device", [](auto& file) { ++file[4]; }, "Inconsistent data found!", 0},
            {"revision", [](auto& file) { ++file[6]; }, "Inconsistent data found!", 0},
            {"slot", [](auto& file) { ++file[9]; }, "Inconsistent data found!", 0},
            {"build", [](auto& file) { ++file[25]; }, "Inconsistent data found!", 0},
            {"entry header cut", [=](auto& file) { file.resize(record); },
             "Shader header or shader blob corrupted!", 1},
            {"record cut", [](auto& file) { file.pop_back(); }, recordDamage, 1},
            {"record size too small", set(second + 44, 3), recordDamage, 1},
            {"record size beyond its parts",
             [=](auto& file) {
                 file.push_back(0);
                 set(second + 44, file.size() - record)(file);
             },
             recordDamage, 1},
            {"record size huge", set(second + 44, ~u64{0}), recordDamage, 1},
            {"type", [=](auto& file) { file[second + 52] = 2; },
             "Unknow BufferType, shader header corrupted!", 1},
            {"checksum", [=](auto& file) { ++file[second + 62]; }, "", 1},
            {"padding", set(sizes, 1), recordDamage, 1},
            {"padding that wraps", set(sizes, ~u64{0} - 50), recordDamage, 1},
            {"data size too large", set(sizes + 8, 1000), recordDamage, 1},
            {"data size that wraps", set(sizes + 8, ~u64{0} - 7), recordDamage, 1},
            {"data", [=](auto& file) { file[sizes + 40] ^= 0x55; }, isRaw ? "" : "Failed to uncompress.", 1},
        };
        for (const Damage& damage : damages) {
            SCOPED_TRACE(damage.name + std::string(isRaw ? ", raw" : ", compressed"));
            std::vector<u8> file = sound;
            damage.make(file);
            const FileContents contents = ReadCacheFile(file, Device, true);
            EXPECT_EQ(contents.damage, damage.verdict);
            EXPECT_EQ(contents.entries.size(), damage.entriesBefore);
        }
        if (isRaw) continue;
        for (const u64 uncompressed : {u64{0}, u64{99}, u64{101}, u64{1} << 40, ~u64{0}}) {
            std::vector<u8> file = sound;
            set(record, uncompressed)(file);
            EXPECT_NE(ReadCacheFile(file, Device, true).entries.size(), 2u) << uncompressed;
        }
    }
}

// Compressed zeros take a thousandth of their size in a file, but all of it in the memory of each process
// that opens the file.
TEST(FileFormatTest, AFileInflatesToSixteenTimesItsSizeOr64Mebibytes) {
    constexpr u64 Mebibyte = 1 << 20;
    Deflater deflater;
    Buffer zeros;
    zeros.Resize(40 * Mebibyte);
    const EncodedEntry small(KeyOf(1), zeros.Bytes(), &deflater),
        large(KeyOf(2), DataOf(2, 6 * Mebibyte).Bytes(), nullptr);
    std::vector<u8> file(EmptyFileSize);
    const auto append = [&](const EncodedEntry& entry) {
        file.insert(file.end(), entry.Bytes().begin(), entry.Bytes().end());
    };
    append(small);
    append(small);
    EXPECT_EQ(ReadEntries(file).entries.size(), 1u);
    EXPECT_EQ(ReadEntries(file).damage, "Compressed buffer corrupted!");
    append(large);  // allows 96 MiB
    EXPECT_EQ(ReadEntries(file).entries.size(), 3u);
}

TEST(FileFormatTest, AFileWithoutEntriesIsSoundAndTheStampMayBeIgnored) {
    CacheFileHeader header{.device = Device};
    const std::span<const u8> file(reinterpret_cast<const u8*>(&header), sizeof header);
    EXPECT_EQ(ReadCacheFile(file, Device, true).damage, "");
    ++header.buildStamp.back();
    EXPECT_NE(ReadCacheFile(file, Device, true).damage, "");
    EXPECT_EQ(ReadCacheFile(file, Device, false).damage, "");
}

}  // namespace
}  // namespace ShaderCache
