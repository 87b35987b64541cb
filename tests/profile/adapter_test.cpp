#include "sim/adapter.h"

#include "sim/installed_profile.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/testing.h"

namespace {

// The word of the adapter's settings that lies `offset` bytes into the front end's block, as the
// memory-layout module sees it.
u32 SettingWord(std::size_t offset) {
    return base::Load<u32>(sim::MemoryLayout().lastInitialization.settings,
                           offset - offsetof(ddi::FrontEndAdapterBlock, settings));
}

TEST(ProfileOfAdapterTest, ListsReachTheSiblingModules) {
    const sim::Machine machine;
    sim::InstalledProfile installed("Game");
    installed.profile.settings = {{0x9e02c4d3982d243b, 1}, {0xd6dc04a14beb1f10, 0}};
    installed.profile.profileFlags = {{0x9baf80fe4e60160a, 1}};
    sim::FrontEnd frontEnd;
    frontEnd.With(sim::BlockWord::FirstSettings, 7);
    sim::Runtime runtime;
    const sim::Adapter adapter(runtime, frontEnd);
    ASSERT_EQ(adapter.Result(), S_OK);
    EXPECT_EQ(SettingWord(952), base::Load<u32>(&frontEnd.Block(), 952) | 1u << 31);
    EXPECT_EQ(SettingWord(792), 5u);
    EXPECT_EQ(sim::Compiler().last.platformArgs.profileFlags, 1u << 28);
}

TEST(ProfileOfAdapterTest, GivesEverythingBackWhenMemoryRunsOut) {
    const sim::Machine machine;
    sim::InstalledProfile installed("DIRT5");
    installed.profile.settings.assign(7, {1, 1});
    installed.profile.simdWidths = {{{1, 2}, 8}};
    sim::ForEachFailingAllocation([](sim::Runtime& runtime) { const sim::Adapter adapter(runtime); });
    EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
}

}  // namespace
