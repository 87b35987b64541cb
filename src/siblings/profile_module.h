#pragma once

#include <cstddef>

#include "base/hash.h"

// The application-profile module. The user's parameter store can name one for each application. The module
// returns lists of parameters for the running application, a few entries at a time.

namespace siblings {

struct ProfileModuleRequest {
    static constexpr u32 ListMode = 1;
    static constexpr u32 FirstMode = 2;
    u32 mode;  // also an output when availability is queried
    u32 reserved;
    const char* processName;
    void* payload;  // 8 bytes for the module's own use, or a ProfileListRequest
};
static_assert(sizeof(ProfileModuleRequest) == 24);

// The type of both exports. They return a status; for a list request, a status that is not negative is the
// number of entries.
using ProfileModuleEntry = i32(ProfileModuleRequest*);
inline constexpr char GetAvailableProfileName[] = "DynAIL12DLLGetAvailableProfile";
inline constexpr char GetParamsName[] = "DynAil12DLLGetParams";
inline constexpr i32 RetryInOtherMode = static_cast<i32>(0x80000001);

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

// The two shader lists hold a `ProfileShaderEntry` for each shader. Its value is the number of lanes to
// compile the shader for, or the address of the code that replaces it (0: the shader keeps its own). The
// other lists hold a `ProfileParamEntry` for each setting.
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
