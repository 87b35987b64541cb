#include "profile/known_applications.h"

#include <algorithm>

#include "base/text.h"

namespace BRIVO {

namespace {

constexpr ApplicationRecord Records[] = {
    {24,
     {0x968e339024787378},
     {0x8193e84e0793fedc, 0x178da360a4ea1fe0},
     {{"FileDescription", 0x7a6bb51795a94099}},
     {}},
    {41,
     {0xafc5d3f7c8dc565b},
     {0x8d29a25b1e4ebcd9, 0xce933a57497996ba},
     {{"FileDescription", 0x104441b68c78659b}},
     {}},
    {49, {0xcec695e12f23d078}, {0xf39d13b20118e761, 0xca5b3398c030504f}, {}, {}},
    {63, {0x40542664f179c04f}, {0x98a626a43597c40a, 0x80fb9ad405fce593}, {}, {}},
    {51, {0x26d5f609cbe3767e}, {}, {{"FileDescription", 0xbac3b31652394ef4}}, {0xe9decb0c5db325a2}},
    {52, {0x9ecf937c45a78614}, {}, {{"FileDescription", 0xd257947fa09d2986}}, {0x19aa22f8da67519b}},
    {53, {0xa607641595eaba45}, {}, {{"FileDescription", 0x1bb874fb9ed3da92}}, {0x51cdb96906493f7b}},
    {54,
     {0xa3585377c74f2497, 0x1d2bba10f48fe124, 0x14b09790642b4abb, 0x8be27290684bac64},
     {},
     {{"FileDescription", 0x5c69ed62e728a049}},
     {0xdf61685161f486ae}},
    {55, {}, {}, {{"FileDescription", 0x6f29ddb592f539c1}}, {}},
    {30, {}, {}, {{"FileDescription", 0x703df4310fc52b6d}}, {}},
};

struct ProgramName {
    std::string_view name;  // in lower case
    u32 application;
};

constexpr ProgramName ProgramNames[] = {
    {"eldenring", 1},
    {"rottr", 2},
    {"sniperelite4_dx12", 3},
    {"starwarsbattlefrontii", 4},
    {"starwarsbattlefrontii_trial", 4},
    {"vermintide2_dx12", 6},
    {"f1_2018_dx12", 7},
    {"fifa19", 8},
    {"fifa19_demo", 8},
    {"fifa20", 9},
    {"fifa20_trail", 9},
    {"fifa21", 10},
    {"fifa21_trail", 10},
    {"fifa22", 11},
    {"fifa22_trail", 11},
    {"bfv", 12},
    {"bf2042", 13},
    {"battlefieldgame.main_win64_final", 13},
    {"winpixenginehost", 17},
    {"crackdown3", 14},
    {"devilmaycry5", 15},
    {"f1_2019_dx12", 16},
    {"sottr", 18},
    {"forzahorizon4", 19},
    {"forzahorizon4demo", 19},
    {"gears5", 20},
    {"geargame", 20},
    {"geargame-winstore-test", 20},
    {"geargame-winstore-shipping", 20},
    {"geargame-steam-test", 20},
    {"geargame-steam-shipping", 20},
    {"geargame-win64-test", 20},
    {"geargame-win64-shipping", 20},
    {"grid_dx12", 21},
    {"grid_dx12_win64_r", 21},
    {"codmw", 22},
    {"call of duty modern warfare", 22},
    {"call_of_duty_modern_warfare", 22},
    {"callofdutymodernwarfare", 22},
    {"modern warfare launcher", 22},
    {"modernwarfare", 22},
    {"blackopscoldwar", 23},
    {"black ops cold war launcher", 23},
    {"europa_client", 25},
    {"wuxia_client_dx12", 26},
    {"f1_2020_dx12", 27},
    {"f1_2021_dx12", 62},
    {"sam4", 28},
    {"strangebrigade", 29},
    {"strangebrigade_dx12", 29},
    {"dirt5", 30},
    {"ds", 31},
    {"ds.releasesym", 31},
    {"ds.releasesym.steam", 31},
    {"ds.rtdbg", 31},
    {"ds.rtdbg.steam", 31},
    {"ds.submission.steam", 31},
    {"cyberpunk2077", 32},
    {"metroexodus", 33},
    {"acvalhalla", 34},
    {"acvalhalla_plus", 34},
    {"hood", 35},
    {"watchdogslegion", 36},
    {"watchdogs_clang_64_dx12", 36},
    {"watchdogs_clang_r64_dx12", 36},
    {"watchdogs_clang_rt64_dx12", 36},
    {"game_rmdwin7_f", 37},
    {"game_rmdutggamepass_f", 37},
    {"control_dx12", 37},
    {"hitman2", 38},
    {"hitman3", 39},
    {"gacrunnerng", 40},
    {"bf1", 43},
    {"civilizationvi_dx12", 44},
    {"gearstactics", 45},
    {"praest-win64-shipping", 46},
    {"re8", 42},
    {"re8demo", 42},
    {"narakabladepoint", 47},
    {"reliccardinal", 48},
    {"deathloop", 50},
    {"deathloop_profile", 50},
    {"psychonauts2-win64-shipping", 56},
    {"psychonauts2-wingdk-shipping", 56},
    {"haloinfinite", 55},
    {"d2r", 57},
    {"forzahorizon5", 58},
    {"forzahorizon5demo", 58},
    {"forza_gaming.desktop.x64_release", 58},
    {"forza_gaming.desktop.x64_release_final", 58},
    {"forza_gaming.desktop.x64_profile", 58},
    {"farcry6", 59},
    {"fclaunch_p64d3d12", 59},
    {"csgo", 60},
    {"cfhd-the10thzone", 61},
    {"horizonzerodawn", 64},
    {"riftbreaker_win_release", 65},
    {"dummypagevalidation", 66},
    {"jttsp", 67},
    {"valley", 70},
    {"heaven", 71},
    {"arma2", 72},
    {"vanguard", 73},
    {"anno1800", 74},
    {"farmingsimulator2022game", 75},
    {"outriders-win64-shipping", 76},
    {"citysample", 77},
    {"portal2", 78},
    {"payday2_win32_release", 79},
    {"gotg", 81},
    {"sc2_x64", 82},
    {"hoi4", 83},
    {"xgame_winappdx12final", 84},
    {"u4", 80},
    {"tll", 80},
    {"youcam9", 85},
    {"chrome", 86},
    {"msedge", 87},
    {"brave", 88},
    {"opera", 89},
    {"vivaldi", 90},
};

void SkipLetters(std::string_view& text, std::string_view letters) {
    text.remove_prefix(std::min(text.find_first_not_of(letters), text.size()));
}

// "wow", then perhaps "classic", then any number of the letters b, p, i, g, d and t, then any number of m.
bool IsWowBuild(std::string_view name) {
    if (!name.starts_with("wow")) return false;
    name.remove_prefix(3);
    if (name.starts_with("classic")) name.remove_prefix(7);
    SkipLetters(name, "bpigdt");
    SkipLetters(name, "m");
    return name.empty();
}

}  // namespace

std::span<const ApplicationRecord> KnownApplications() {
    return Records;
}

u32 ApplicationByProgramName(std::string_view name) {
    const std::string lower = base::Lower(name);
    if (IsWowBuild(lower)) return 5;
    const auto known = std::ranges::find(ProgramNames, lower, &ProgramName::name);
    return known != std::end(ProgramNames) ? known->application : 0;
}

}  // namespace BRIVO
