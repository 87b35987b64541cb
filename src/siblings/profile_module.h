#pragma once

#include <cstddef>

#include "base/hash.h"

// The application-profile module. An installation names it for each application; it hands out lists of
// parameters for the running one, a few entries at a time.

namespace siblings {

struct ProfileModuleRequest {
    static constexpr u32 ListMode = 1;
    static constexpr u32 FirstMode = 2;
    u32 mode;  // in and out when availability is asked for
    u32 reserved;
    const char* processName;
    void* payload;  // 8 bytes for the module's own use, or a ProfileListRequest
};
static_assert(sizeof(ProfileModuleRequest) == 24);

// Both entries answer with a status; that of a list request is the number of entries when it is not negative.
using ProfileModuleEntry = i32(ProfileModuleRequest*);
inline constexpr char GetAvailableProfileName[] = "DynAIL12DLLGetAvailableProfile";
inline constexpr char GetParamsName[] = "DynAil12DLLGetParams";
inline constexpr i32 AskInOtherMode = static_cast<i32>(0x80000001);

struct ProfileParamEntry {
    u64 nameHash;
    u32 value;
    u32 reserved;
};
static_assert(sizeof(ProfileParamEntry) == 16);

struct ProfileShaderEntry {
    ShaderHash128 shader;
    u64 value;
};
static_assert(sizeof(ProfileShaderEntry) == 24);

// The first list holds a `ProfileShaderEntry` with the number of lanes for each shader, the last one with the
// address of its code or 0. The others hold a `ProfileParamEntry` for each setting.
enum class ProfileList : u32 {
    ShaderSimdWidths = 1,
    Settings = 3,
    ExtendedSettings = 4,
    ProfileFlags = 5,
    ShaderReplacements = 6,
};

struct ProfileListRequest {
    ProfileList list;
    u32 reserved4;
    u32 startIndex;
    u32 capacity;
    void* entries;
    u32 entriesBytes;
    u32 reserved28;
};
static_assert(sizeof(ProfileListRequest) == 32 && offsetof(ProfileListRequest, entries) == 16);

}  // namespace siblings
