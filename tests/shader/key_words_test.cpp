#include <gtest/gtest.h>

#include <random>

#include "base/bytes.h"
#include "shader/linked_key.h"
#include "shader/stage_keys.h"

// Keys in the runtime's cache outlive the driver that made them, so their words are fixed. These tests fill
// the compiler's records with random values, and compute the keys again from the words at fixed offsets.

namespace BRIVO {
namespace key_words_test {

using namespace siblings;
using Words = std::vector<u32>;

void Add(Words& words, const Words& more) {
    words.insert(words.end(), more.begin(), more.end());
}
Words WordsAt(const void* record, std::size_t offset, std::size_t bytes) {
    Words words(bytes / 4);
    std::memcpy(words.data(), static_cast<const u8*>(record) + offset, bytes);
    return words;
}
Words Halves(u64 value) {
    return WordsAt(&value, 0, 8);
}
u64 Chain(const Words& words) {
    return HashWords(words.data(), words.size());
}

class KeyWordsTest : public testing::Test {
  protected:
    void MakeNoise() {
        const auto fill = [&](auto&... records) {
            for (const std::span bytes : {std::span<u8>(reinterpret_cast<u8*>(&records), sizeof records)...})
                std::ranges::generate(bytes, [&] { return static_cast<u8>(random_()); });
        };
        fill(linked_, signature_, views_, options_, array12_, array8_, array16_, blocks_, link_);
        in_.targetCount = random_() % 9;
        in_.scale = 2.75f;
        in_.viewInstancing.count = 2;
        in_.viewInstancing.locations = views_;
        in_.signature = &signature_;
        in_.commonArray = {array16_, 1};
        in_.deviceOption &= 1;
        in_.byte1457 &= random_();
        in_.shaders = {1, random_() % 2, random_() % 2, random_() % 2, 1};
        const auto arrays = [&](u32 stage) -> StageArrays {
            return {{&options_[stage], 1}, {array12_, 1}, {array8_, 1}, {array16_, 1}};
        };
        in_.arrays = {arrays(0), arrays(1), arrays(2), arrays(3), arrays(4)};
        // Makes about half of the linkage records invalid, and about half of their counts and flags 0.
        for (u8* block : blocks_) {
            for (const u32 offset : {0, 129, 257, 262}) block[offset] &= 1;
        }
        link_.isValidA &= 1;
        link_.isValidB &= 1;
        for (u32 i = 0; i < 4; ++i) base::Store<const u8*>(&in_, 2388 + 8 * i, blocks_[i]);
        in_.preGsLink = &link_;
    }

    u32 Word(std::size_t offset) const { return base::Load<u32>(&linked_, offset); }
    u32 Byte(std::size_t offset) const { return Word(offset) & 0xFF; }
    u32 Flags(u32 first, u32 mask = 1) const { return Word(2111) >> first & mask; }

    enum Stage : u32 { Vertex, Hull, Domain, Geometry, Pixel };

    Words PixelWords() const {
        const u32 targets = Word(500);
        Words words{Word(40), Word(36), Word(64), Word(68)};
        for (u32 i = 0; i < targets; ++i) {
            Add(words, WordsAt(&in_, 72 + 40 * i, 36));
            words.push_back(Byte(72 + 40 * i + 36));
        }
        Add(words, {targets, Word(1364), Word(2098)});
        for (u32 i = 0; i < targets; ++i)
            Add(words, {Word(2034 + 4 * i), Word(2066 + 4 * i), Byte(1376 + i), Byte(1384 + i)});
        Add(words,
            {Word(1392), Byte(1396), Flags(1), Flags(2), Flags(3), Flags(4, 0xFF), Flags(13), Flags(15),
             Flags(16), Flags(23, 0xFF), Byte(2116), Word(2117) & 0xFFFF, Flags(22), Flags(20)});
        return words;
    }

    Words StateWords(Stage stage) const {
        Words words = stage == Pixel ? PixelWords() : Words{Word(2098)};
        if (stage == Vertex) words = {Flags(0), Flags(14), Byte(2115), Word(2098)};
        if (stage != Pixel && stage != Hull) {
            const Words views = WordsAt(views_, 0, 16);
            Add(words, {2, Word(1356), views[1], views[0], views[3], views[2]});
        }
        Add(words, WordsAt(array16_, 0, 16));
        if (stage == Hull) words.push_back(2);
        if (Byte(2371) != 0) Add(words, WordsAt(&in_, 2372, 8));
        return words;
    }

    Words ArrayWords(Stage stage) const {
        Words words;
        for (const Words& array : {WordsAt(&options_[stage], 0, 20), WordsAt(array12_, 0, 12),
                                   WordsAt(array8_, 0, 8), WordsAt(array16_, 0, 16)}) {
            words.push_back(1);
            Add(words, array);
        }
        return words;
    }

    Words BufferWords(Stage stage) const {
        const auto hasShader = [&](u32 other) { return Word(1401 + 8 * other) != 0; };
        Words words;
        for (u32 later = stage + 1; later <= Pixel; ++later) {
            const u8* count = blocks_[later - 1] + (later == Pixel ? 129 : 257);
            if (*count != 0) Add(words, {*count, base::Load<u32>(count, 1)});
        }
        for (u32 later = stage + 1; later <= Pixel; ++later) {
            const u8* block = blocks_[later - 1];
            if (block[0] != 0) Add(words, WordsAt(block, 1, later == Pixel ? 128 : 256));
            if (hasShader(later) || base::Bit(Byte(1457), later - 1)) break;
        }
        const bool isGeometryPlain = blocks_[Geometry - 1][262] == 0;
        if (stage == Vertex) words.push_back(isGeometryPlain && !hasShader(Domain));
        if (stage == Domain) words.push_back(isGeometryPlain);
        if (stage == Geometry || (stage == Pixel && hasShader(Geometry))) {
            if (link_.isValidA != 0) Add(words, WordsAt(&link_, 2, 512));
            if (link_.isValidB != 0) Add(words, WordsAt(&link_, 514, 128));
        }
        return words;
    }

    std::mt19937 random_{7};
    LinkedCompileInput linked_;
    GraphicsCompileInputs& in_ = linked_.common;
    SignatureProgram signature_;
    ddi::ViewInstancing::Location views_[2];
    OptionEntry options_[5];
    u32 array12_[1][3], array8_[1][2], array16_[1][4];
    u8 blocks_[4][263];  // the linkage of the stages from the hull on
    CompiledPreGsLinkProgram link_;
};

TEST_F(KeyWordsTest, StageKeysHashTheExpectedWords) {
    constexpr struct {
        Stage stage;
        void (*hash)(GraphicsCompileInputs&);
        std::size_t record;
    } Stages[] = {{Pixel, HashPsProgramState, 1722},
                  {Geometry, HashGsProgramState, 1650},
                  {Domain, HashDsProgramState, 1586},
                  {Hull, HashHsProgramState, 1522},
                  {Vertex, HashVsProgramState, 1458}};
    for (int round = 0; round < 60; ++round) {
        MakeNoise();
        Words link = WordsAt(&in_, 1650, 8);
        link.push_back(Flags(21));
        HashPreGsLinkKey(in_);
        ASSERT_EQ(base::Load<u64>(&in_, 1714), Chain(link));

        for (const auto& [stage, hash, record] : Stages) {
            Words key = WordsAt(&in_, record, 8);
            hash(in_);
            const std::pair<std::size_t, Words> parts[] = {{56, StateWords(stage)},
                                                           {40, ArrayWords(stage)},
                                                           {48, BufferWords(stage)},
                                                           {32, WordsAt(&signature_, 48 + 8 * stage, 8)}};
            for (const auto& [field, words] : parts) {
                if (words.empty()) continue;
                ASSERT_EQ(base::Load<u64>(&in_, record + field), Chain(words)) << stage << ", " << field;
                Add(key, Halves(Chain(words)));
            }
            ASSERT_EQ(base::Load<u64>(&in_, record + 24), Chain(key)) << stage;
        }
    }
}

TEST_F(KeyWordsTest, MeshPipelineKeysHashTheExpectedWords) {
    const StreamOutput declaration{{{1, 2, 3, 4}}, {5, 6}, 7};
    const u32 declared[] = {1, 1, 2, 3, 4, 2, 5, 6, 7};
    StageSource shaders[7];
    for (u32 i = 0; i < 7; ++i) shaders[i].bytecodeHash = 10 + i;
    shaders[Hull].bytecodeHash = 0;
    shaders[Geometry].streamOutput = &declaration;
    GraphicsCompileArgs source{shaders,     shaders + 1, shaders + 2, shaders + 3,
                               shaders + 4, shaders + 5, shaders + 6};
    source.signature = &signature_;
    source.signatureHash = 20;

    for (const u32 viewFlags : {0, 1}) {
        MakeNoise();
        in_.viewInstancing.flags = viewFlags;
        Words state = WordsAt(&linked_, 2034, 32);
        for (u32 offset = 1376; offset < 1392; ++offset) state.push_back(Byte(offset));
        Add(state, {Byte(3244), Byte(3245)});
        Add(state, WordsAt(&linked_, 3246, 32));
        Add(state, {2, viewFlags});
        if (viewFlags != 0) Add(state, WordsAt(views_, 0, 16));
        Add(state, {Word(3278), Word(3286), Word(2098), Word(2111)});
        const OptionEntry options[] = {options_[Pixel], options_[Vertex], options_[Geometry], options_[Hull],
                                       options_[Domain]};
        Add(state, Halves(CityHash64(options, sizeof options)));

        const u32 key[] = {3903,
                           1,
                           0,
                           2,
                           0,
                           10,
                           0,
                           12,
                           0,
                           13,
                           0,
                           CityHash32(declared, sizeof declared),
                           14,
                           0,
                           15,
                           0,
                           16,
                           0,
                           CityHash32(state.data(), state.size() * 4),
                           20,
                           0};
        EXPECT_EQ(HashLinkedPipelineKey(source, linked_, {.moduleStamps = {1, 2}}),
                  CityHash64(key, sizeof key));
    }
}

}  // namespace key_words_test
}  // namespace BRIVO
