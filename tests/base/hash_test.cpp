#include "base/hash.h"

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

#include "base/hash_text.h"

namespace {

struct Values {
    std::size_t length;
    u32 city32;
    u64 city64;
    std::array<u64, 4> city256;
};

const Values KnownValues[] = {
    {0,
     0xdc56d17a,
     0x9ae16a3b2f90404f,
     {0x95162f24e6a5f930, 0x6808bdf4f1eb06e0, 0xb3b1f3a67b624d82, 0xc9a62f12bd4cd80b}},
    {1,
     0xca8f538a,
     0x57821efdee1b7472,
     {0x0c88dfe3f89266b6, 0x3797a3ce32fea67e, 0x36da31377382fc8e, 0x0d6f69253f4811b9}},
    {4,
     0x67094be0,
     0x78e5c39592d63067,
     {0x2e160c3ff85f790d, 0x85d543ea8be4a4ed, 0xf6208bf33a11b5f4, 0x247e69620d947c1d}},
    {5,
     0xe143da72,
     0xa12c57421ab49a09,
     {0x470ac0272fcab44e, 0x2421d89bea9f8618, 0xd22b80ad9ad69a7f, 0x36c55560ec19e0fd}},
    {8,
     0x91ae9a8f,
     0xc19f34cbc54f4865,
     {0x89ba1f3ecc25eed1, 0xe26bb4e0cf793311, 0x462c059ee4230eee, 0xb6cb58400d9ce27b}},
    {12,
     0xa848c836,
     0x4102cdb93c928854,
     {0xbb9c663e54e78afa, 0x25931e0bc1c25bca, 0x72993eba4ace8366, 0x1aea1ba3c54fdc62}},
    {13,
     0x64bf5213,
     0x5102d7327a43c132,
     {0x66810383ce929f57, 0x1d7524474527a925, 0x00e927966d464e2b, 0x0f2d450690455e65}},
    {16,
     0xa4f77d80,
     0x08b48f7ec30e084e,
     {0x07c543dde0b241b1, 0xe5c44f24b6848451, 0xd4b388d5344ceaa1, 0x2ea80dd0b5284897}},
    {17,
     0xad9b18e2,
     0xe8255d05f537d5f5,
     {0xff2a0b5722724b19, 0x19a22f50d16f22b3, 0x151130ae482b1d6d, 0xe6e276f01ff77145}},
    {24,
     0x65ce9526,
     0x53464f46cf61aef6,
     {0x994e502b96f2aa22, 0xc5c1bddc758ec1b2, 0x0eea1ba95150c748, 0xfa37acd7f530f3a1}},
    {25,
     0x447ae4d3,
     0x5dde0b0bf8c1ab10,
     {0x28ddae7c7bff3cc3, 0x16470039d22d9ba8, 0x1ce88c8c29610827, 0x627ef52244581d1f}},
    {32,
     0xd17d7375,
     0xeff8e4a51615d6df,
     {0xc174e47a8bd5716b, 0x66b22a116148c8eb, 0x01a6cab043b5e4fc, 0x48ebdd5b2b82212e}},
    {33,
     0xae524f36,
     0xae01ad7aafc8f9d0,
     {0xf0d9cc089ebcf7e4, 0x453e7c414aa7d00e, 0xc285e87517179e65, 0xe5493b9fd9bc46c2}},
    {64,
     0x78cdbd43,
     0x4bc22968f81c207e,
     {0xc4be81ba5a33a5b9, 0xbb311f4519ebc80e, 0xc255f58ff6da930a, 0xc9095819e9c44551}},
    {65,
     0x87f1683f,
     0xa85db1d278c7ac66,
     {0x577945270e37ba1c, 0x6c6e8ecd73c52a41, 0x65d6a8f7477a0b2f, 0x980fe9107aefbf07}},
    {128,
     0xafacf5fe,
     0xaad7cf44dc004b0c,
     {0x65c6894f411334c6, 0x70ced722f1aa4f9e, 0x5f56e3cf92966d22, 0x31f1b9049c861f87}},
    {239,
     0xd7b9b8f0,
     0xe9fb029392b13fb0,
     {0xaed691bd31d25490, 0x05678f562c86c510, 0xfe978baeb72f7eaa, 0x14207eb7fea29a2b}},
    {240,
     0xbf6204d8,
     0xe22fdf7c318fa663,
     {0x990fab6faed42654, 0x6f496cc840ecfff5, 0xa3bf0e5148633e74, 0x8001fca982d0d136}},
    {241,
     0x827372c6,
     0x96d3a5108bae23af,
     {0x14012836625e26e3, 0x4943b15a82b7ea60, 0xeade6b82851d8074, 0xab6ad9e548d238fa}},
    {280,
     0x772d8419,
     0x9a09a4cfb4e99956,
     {0x455c6fa33f1c39cf, 0x638f1e7fb30df608, 0xed5ff8aa22c61efe, 0x1bdafda4137f07dd}},
    {1000,
     0xab8a4769,
     0x58c9f99a6fd13767,
     {0x712112a8c216cd5a, 0x8dae821f1c4c584b, 0x3515b8935fd2557d, 0x966185338bce330a}},
    {4096,
     0x706a41f0,
     0xf9b2d387312fb749,
     {0x2bff847fd3712e48, 0x5abe72063b45cfbc, 0x8686d26f3543c73c, 0x9d6708b7236712ee}},
};

TEST(HashText, HasAllDigitsOfBothWords) {
    std::ostringstream text;
    WriteHash128Hex(text, {0x1, 0xAB});
    EXPECT_EQ(text.str(), "000000000000000100000000000000ab");
}

TEST(CityHash, HasTheKnownValuesForEachRangeOfLengths) {
    for (const Values& known : KnownValues) {
        std::vector<u8> data(known.length);
        for (std::size_t k = 0; k < data.size(); ++k) data[k] = static_cast<u8>(131 * k + 7 + 7 * (k / 256));
        EXPECT_EQ(CityHash32(data.data(), data.size()), known.city32) << known.length;
        EXPECT_EQ(CityHash64(data.data(), data.size()), known.city64) << known.length;
        EXPECT_EQ(CityHashCrc256(data.data(), data.size()), known.city256) << known.length;
    }
}

TEST(HashChain, HasTheKnownValues) {
    const u32 words[] = {1, 2, 3};
    EXPECT_EQ(HashWords(nullptr, 0), HashChain::Empty);
    EXPECT_EQ(HashWords(words, 3), 0x32C8B2D3E2CAA1C6);
    EXPECT_EQ(HashWords(words + 1, 1, HashWords(words, 1)), 0x480EDFB484A73F1C);
    HashChain chain;
    chain.HashBytes("abcde", 5);
    EXPECT_EQ(chain.Value(), 0xEFC17BBF68B26FCA);
}

}  // namespace
