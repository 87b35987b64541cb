#include "profile/setting_applier.h"

#include <array>
#include <bit>

#include "siblings/profile_settings.h"

namespace BRIVO {

namespace {

// A hash table of settings, whose keys are the hashes of their names. Setting i is bit i of a row of words.
template <u32 Count>
class SettingTable {
  public:
    constexpr SettingTable() { slots_.fill(Unknown); }
    constexpr explicit SettingTable(const u64 (&nameHashes)[Count]) : SettingTable() {
        for (u32 i = 0; i < Count; ++i) Add(nameHashes[i], i);
    }

    constexpr void Add(u64 nameHash, u32 setting) {
        slots_[SlotOf(nameHash)] = static_cast<u16>(setting);
        nameHashes_[setting] = nameHash;
    }

    // Changes bits of the words that start `offset` bytes into `record`.
    void Apply(ProfileSettings list, void* record, std::size_t offset) const {
        struct {
            u32 named, values;
        } words[WordCount + 1]{};
        // From the last entry to the first, so that the first of several entries for one name wins.
        for (auto entry = list.rbegin(); entry != list.rend(); ++entry) {
            const u32 setting = slots_[SlotOf(entry->nameHash)], bit = 1u << setting % 32;
            auto& word = words[setting / 32];
            word.named |= bit;
            word.values = (entry->value & 1) != 0 ? word.values | bit : word.values & ~bit;
        }
        for (u32 i = 0; i < WordCount; ++i, offset += sizeof(u32)) {
            const u32 kept = base::Load<u32>(record, offset) & ~words[i].named;
            base::Store<u32>(record, offset, kept | words[i].values);
        }
    }

  private:
    static constexpr u32 WordCount = (Count + 31) / 32;
    static constexpr u16 Unknown = WordCount * 32;  // marks free slots; `Apply` ignores its word
    static constexpr std::size_t SlotCount = std::bit_ceil(3 * Count);

    // The slot of the name, or the free slot that it would get.
    constexpr std::size_t SlotOf(u64 nameHash) const {
        std::size_t slot = nameHash % SlotCount;
        while (slots_[slot] != Unknown && nameHashes_[slots_[slot]] != nameHash)
            slot = (slot + 1) % SlotCount;
        return slot;
    }

    std::array<u16, SlotCount> slots_{};
    std::array<u64, Count> nameHashes_{};
};

// A bit for each setting: whether profiles may change it.
constexpr u32 ChangeableSettings[] = {
    0xffffffe6, 0xffffffff, 0x007fffff, 0xffffffff, 0xffffffff, 0xffffffff, 0xffffffff, 0x7fffffff,
    0xffffffff, 0xffffffff, 0xffffffff, 0xffffffff, 0xffffffff, 0x03ffffff, 0xffffffff, 0xffffffff,
    0x1fffffff, 0xffffffff, 0xffffffff, 0xffffffff, 0x0fffffff, 0x00000001, 0x01ffffff, 0xffffffff,
    0xffffffff, 0x0fffffff, 0xffffffff, 0x07ffffff, 0xffffffff, 0x1fffffff, 0x00000007, 0x002007ff,
    0x7fffffff, 0xffffffff, 0xffffffff, 0xffffffff, 0x3fffffff, 0xffffffff, 0x3fffffff, 0xffffffff,
    0x827fffff, 0x00003fff, 0x000001ff, 0x0000007f, 0x00000fff, 0x00203fff, 0x000007ff, 0x00003fff,
    0x0007ffff, 0x00ffffff, 0x07ffffff, 0x003fffff, 0x0fffffff, 0x01ffffff, 0x00ffffff, 0x007fffff,
    0x0007ffff, 0x0007ffff, 0x003fffff, 0x0007ffff, 0x003fffff, 0x0001ffff, 0x01ffffff, 0x00ffffff,
    0x007fffff, 0x03ffffff, 0x07ffffff, 0x001fffff, 0x0fffffff, 0x003fffff, 0x007fffff, 0x01ffffff,
    0x3fffffff, 0x01ffffff, 0x003fffff, 0x81ffffff, 0x00000001};
static_assert(std::size(ChangeableSettings) == (siblings::ProfileSettingCount + 31) / 32);

constexpr u64 ExtendedSettingHashes[] = {
    0x5c4a2c29579cd969, 0x6d0c7e38ea84b7ca, 0x2ceba61730c60d0d, 0xbc87a50445636e2b, 0x28fa7ef43785952b,
    0x5fec7c24eb80c718, 0xd20f4f70aea6b062, 0xa943b2b32fe56a38, 0xd49b1f91e63a14fc, 0x2226f0d5d9a116e3,
    0xb046f77bec9fa59c, 0xb5ebb0044ff93525, 0xc9e2445ce7bb7dbb, 0x4d6b476ce86439cc, 0x873d1d455cbb91eb,
    0x7cbb56e2d72bb6de, 0x528a7409a0e8e750, 0x6c0069410f662dac, 0xf2abfdf8b42324f8, 0xeef9e0da5b2820b3,
    0x2b6c7f3fa1e56c23, 0x516d7b076d32a53b, 0x21420387789c9e12, 0x5548c567c2767163, 0x1028923af162c415,
    0x9e02c4d3982d243b, 0xa77d0b7d1f59dcc8, 0x1291646403777078, 0x852766d4446e0341, 0x701220ce6d0cda96,
    0x9dc048c6fa8dde80, 0x5e2ef69f7a83b4f0, 0x9dae39ed866522f6, 0xc2824edeb9ebb5ce, 0x8000e3decebd6122,
    0x729929c2ad51dc19, 0x726dacf307d9d1fe, 0x27626d7cd2667b75, 0xbfcd6ac738c5a10b, 0x2024dcbaf2c1e627,
    0x6fbb8f9508968847, 0x3db2464f51540263, 0xd4289fd3b450a1ef, 0x75a4f02742418f15, 0x36a162b6820c7ef2,
    0x2e601ef1f3047431, 0x56bd537e4f92850a, 0xe6b7ab553881148d, 0xb0bf8cb4aec09422, 0x4540b5b849998116,
    0x43ddd8a690c6a7a7, 0x411d1c9dcd8a6940, 0x54bcb6107e5d186f, 0x89304e05826b9880, 0x041866190b466041,
    0xc9eb5c7bfe904e1e, 0x6ea2f6635f383e26, 0x16a3848843f73752, 0x2bc0a310f6e093b6, 0xd1f3f95404004b09,
    0xdd64ff00538e4483, 0x8cede04e2fff6352, 0xc6140b36bedb9527, 0x7f2128e9bac2a4df, 0x9525cf18f3f8a128,
    0x69a7bf5705b94754, 0x4a709ea056164f24, 0xa3644de4aad94b03};

constexpr u64 ProfileFlagHashes[] = {
    0x1bf784c23fd6fcc1, 0xbc87a50445636e2b, 0x0534ad0932996c12, 0xd20f4f70aea6b062, 0xb046f77bec9fa59c,
    0x528a7409a0e8e750, 0x873d1d455cbb91eb, 0x6c0069410f662dac, 0x516d7b076d32a53b, 0x21420387789c9e12,
    0xf743ea6b126b5577, 0x5548c567c2767163, 0x1f9bf170a27f623e, 0xa808ecd1d4be4396, 0x2d45b1acf2ca91b8,
    0xc1b2a5291fd045d0, 0x9598b77f4161204d, 0x89304e05826b9880, 0xbfcd6ac738c5a10b, 0x3b60b0cf3b7b50d4,
    0xfdb5463739949bfe, 0xb0bf8cb4aec09422, 0x2e601ef1f3047431, 0xa3ef466d62f653fb, 0x54ea4c6bae00d3c3,
    0x2b23c6cd6737c81e, 0xc65daaca317aa9d2, 0x69a7bf5705b94754, 0x9baf80fe4e60160a};

constexpr auto SettingFlags = [] {
    SettingTable<siblings::ProfileSettingCount> table;
    for (u32 i = 0; i < siblings::ProfileSettingCount; ++i) {
        if (base::Bit(ChangeableSettings[i / 32], i % 32)) table.Add(siblings::ProfileSettingHash(i), i);
    }
    return table;
}();
constexpr SettingTable SettingFlagsExt(ExtendedSettingHashes);
constexpr SettingTable ProfileFlags(ProfileFlagHashes);

constexpr std::size_t SettingFlagsOffset = offsetof(ddi::FrontEndAdapterBlock, settings);
constexpr std::size_t SettingFlagsExtOffset = SettingFlagsOffset + sizeof ChangeableSettings;

}  // namespace

void ApplyProfileSettingsKind3(ProfileSettings list, ddi::FrontEndAdapterBlock& block) {
    SettingFlags.Apply(list, &block, SettingFlagsOffset);
}

void ApplyProfileSettingsKind4(ProfileSettings list, ddi::FrontEndAdapterBlock& block) {
    SettingFlagsExt.Apply(list, &block, SettingFlagsExtOffset);
}

void ApplyProfileSettingsKind5(ProfileSettings list, u32& profileFlags) {
    ProfileFlags.Apply(list, &profileFlags, 0);
}

}  // namespace BRIVO
