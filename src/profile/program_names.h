#pragma once

#include <algorithm>
#include <string_view>

#include "base/types.h"

namespace BRIVO {

// The programs by which applications are recognized. An application can have several.
struct ProgramName {
    std::string_view name;  // without extension, in lower case
    u32 application;
};

inline constexpr ProgramName ProgramNames[] = {
    {"eldenring", 1},
    {"rottr", 2},
    {"sniperelite4_dx12", 3},
    {"starwarsbattlefrontii", 4},
    {"starwarsbattlefrontii_trial", 4},
    {"wow", 5},  // and its other builds, see known_applications.cpp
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

// An application in a rule or a record: the name of one of its programs, or its number if only hashes of the
// names are known. The compiler looks up the name in the table above; a name that is not there does not
// compile.
struct Application {
    consteval Application(const char* program)
        : number(std::ranges::find(ProgramNames, program, &ProgramName::name)->application) {}
    constexpr Application(u32 id) : number(id) {}

    friend bool operator==(const Application&, const Application&) = default;

    u32 number;
};

}  // namespace BRIVO
