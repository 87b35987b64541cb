#include <algorithm>
#include <initializer_list>

#include "base/table.h"
#include "gpu/surface_formats.h"
#include "profile/application_profile.h"
#include "profile/program_names.h"

// The rules that are built into the driver. See `Application` for how they name the applications.

namespace BRIVO {

namespace {

using Applications = std::initializer_list<Application>;

struct SwitchRule {
    bool ApplicationProfile::* turnedOn;
    Applications applications;
};

constexpr SwitchRule SwitchRules[] = {
    {&ApplicationProfile::RootTableTracking, {"rottr", "sottr"}},
    {&ApplicationProfile::PixelShaderTracking,
     {"rottr", "sniperelite4_dx12", "starwarsbattlefrontii", "wow", "vermintide2_dx12", "f1_2018_dx12",
      "crackdown3", "devilmaycry5", "f1_2019_dx12", "gears5"}},
    {&ApplicationProfile::ContextCreationSwitch,
     {"rottr", "wow", "f1_2018_dx12", "fifa20", "fifa21", "fifa22", "bfv", "f1_2019_dx12", "winpixenginehost",
      "sottr", "europa_client", "wuxia_client_dx12", "metroexodus", 41, "dummypagevalidation", "citysample"}},
    {&ApplicationProfile::NullDescriptorInit,
     {"rottr", "fifa20", "fifa21", "sottr", "xgame_winappdx12final"}},
    {&ApplicationProfile::ComputeShaderMatch, {"starwarsbattlefrontii"}},
    {&ApplicationProfile::ArrayLayoutSwitch, {"sam4"}},
    {&ApplicationProfile::DepthFormatSwitch, {"codmw", "chrome", "msedge", "brave", "opera", "vivaldi"}},
    {&ApplicationProfile::ResourceLayoutSwitch, {"chrome", "msedge", "brave", "opera", "vivaldi"}},
};

constexpr Applications NeedingExtraFormatSupport = {
    "metroexodus",
    "acvalhalla",
    "watchdogslegion",
    "control_dx12",
    "gacrunnerng",
    41,
    "narakabladepoint",
    "deathloop",
    "haloinfinite",
    "psychonauts2-win64-shipping",
    "u4",
};

struct SimdWidth {
    Application application;
    ShaderHash128 shader;
    u32 width;
};

constexpr SimdWidth SimdWidths[] = {
    {"sottr", {0x77ea4f8bd49f88df, 0x7413ffd5139402ac}, 32},
    {"sottr", {0xf2bb078e1810b1d3, 0xa690bb8f31d9fa43}, 32},
    {"sottr", {0xf7edf1f47c44ef5f, 0x2003ce4317e8cf8c}, 32},
    {"sottr", {0x7616ace10c6c36ae, 0xc7a696e94b5a26da}, 32},
    {"dirt5", {0x22bf577afe7823ef, 0x67a4024ed0f6cb44}, 32},
    {"dirt5", {0xea96d356e52bbe30, 0xf03eb304b410d28a}, 32},
    {"cyberpunk2077", {0xb93d3fca007244d0, 0xeff5fb2304d11276}, 32},
    {"cyberpunk2077", {0x97bb7c30f095aa11, 0x634bae14fbe47ae4}, 32},
    {"acvalhalla", {0x4efc244843086622, 0x23bdbc966fda109a}, 8},
    {"acvalhalla", {0x9d4c7c7bbb986e63, 0x53b9c87af2706a10}, 2},
    {"deathloop", {0xf18c9b27cac97ca5, 0xd305669259799241}, 32},
    {51, {0xa793d904e142d251, 0x4d9f1afccca49a3b}, 8},
    {51, {0xee644c0794ccc914, 0x4a12a2afd2ce30aa}, 8},
    {51, {0xb62105fb1d7885e2, 0x34c6a23a692f9f15}, 16},
    {51, {0x5c98e78c2128a39f, 0x45000c054f16e860}, 1},
    {51, {0x5c904353b25716c3, 0x4406dde9a54bc750}, 2},
    {51, {0x9041a4c2fbbffaca, 0xf8ee7314eed421a1}, 2},
    {54, {0x7a4fdab7e280451c, 0xe0d2c7f42dd26f3e}, 8},
    {54, {0xa0c6d39759bae9f3, 0xacbe22e0d1d24769}, 16},
    {54, {0x6f77dd8a9da4a1ec, 0xd6886274e15368ef}, 1},
    {"riftbreaker_win_release", {0xe86fe63121f4f3bc, 0xd6bb30861b91fd84}, 32},
    {"riftbreaker_win_release", {0xef6b0f464edd8034, 0x971eb5d5511b611b}, 32},
};
// The SIMD widths of these applications hold only for one platform.
constexpr Applications WithSimdWidthsOnOnePlatform = {"acvalhalla", 51, 54};
constexpr u32 PlatformWithSimdWidths = 1270;

constexpr PixelShaderKey PixelShaderKeys[] = {
    {903, 0xdfd79d2ada363220},  {916, 0xbc88d218c7b6f6a6},   {861, 0xddc59ceeebe3b8ba},
    {1132, 0x39f5b23ac8a57b87}, {787, 0xabe97f975cebe258},   {377, 0xb4b1432574830ba0},
    {1283, 0xd3853e8795664421}, {1347, 0x0d3dcced65f8e243},  {799, 0x51e9a8090630d494},
    {465, 0x578df52417be3668},  {15727, 0xf9f52ec30e83ed19}, {1245, 0xa2bb2bb0044fd170},
    {784, 0x3e0ad29516cd625a},  {455, 0x8ea3e5bf3fba8169},   {1318, 0xbbf2e29fbddb58a7},
    {776, 0xeb07247afa3e3a34},  {1348, 0x2fdb7a57cafa32c1}};

constexpr ddi::Format TypelessDepthFormats[] = {ddi::Format::R16_TYPELESS, ddi::Format::R32G8X24_TYPELESS};

// Whether the applications in `NeedingExtraFormatSupport` need more support for three packed formats than the
// format table reports. A setting can force this.
bool LacksFormatSupport(const HardwareSwitches& switches) {
    constexpr ddi::Format PackedFormats[] = {ddi::Format::R10G10B10A2_UNORM, ddi::Format::R10G10B10A2_UINT,
                                             ddi::Format::R11G11B10_FLOAT};
    return switches.forcesExtraFormatSupport || std::ranges::any_of(PackedFormats, [](ddi::Format format) {
               return !base::Bit(GetFormatSupportFlags(format), 17);
           });
}

}  // namespace

void ApplicationProfile::ApplyBuiltInRules(Application application, const ddi::PlatformDescription& platform,
                                           const HardwareSwitches& switches) {
    for (const SwitchRule& rule : SwitchRules) {
        if (base::Contains(rule.applications, application)) this->*rule.turnedOn = true;
    }
    if (application == "starwarsbattlefrontii") PixelShaders.Track(PixelShaderKeys);
    if (application == "codmw") DepthFormats = TypelessDepthFormats;
    if (application == "cyberpunk2077" && !switches.needsNoContextNotification) ContextCreationSwitch = true;
    if (base::Contains(NeedingExtraFormatSupport, application) && LacksFormatSupport(switches)) {
        ProfileFlags |= ExtraFormatSupportFlag;
    }

    const bool hasSimdWidths = !base::Contains(WithSimdWidthsOnOnePlatform, application) ||
                               platform.platformCode == PlatformWithSimdWidths;
    for (const SimdWidth& row : SimdWidths) {
        if (row.application == application && hasSimdWidths)
            ShaderSimdOverrides.AddReplacementEntry(row.shader, row.width);
    }
}

}  // namespace BRIVO
