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
    {"haloinfinite", {}, {}, {{"FileDescription", 0x6f29ddb592f539c1}}, {}},
    {"dirt5", {}, {}, {{"FileDescription", 0x703df4310fc52b6d}}, {}},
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
    if (IsWowBuild(lower)) return Application("wow").number;
    const auto known = std::ranges::find(ProgramNames, lower, &ProgramName::name);
    return known != std::end(ProgramNames) ? known->application : 0;
}

}  // namespace BRIVO
