#pragma once

#include <initializer_list>
#include <span>
#include <string_view>

#include "base/types.h"

namespace BRIVO {

// How to recognise one application, even if its file was renamed. The hashes are CityHash64 of the texts.
struct ApplicationRecord {
    struct VersionText {
        const char* name;  // such as "ProductName" or "FileDescription"
        u64 hash;
    };
    u32 applicationId;
    std::initializer_list<u64> executableNames;  // without extension, in the case on disk
    std::initializer_list<u64> modulePathParts;  // a folder or file in the path of any loaded module
    std::initializer_list<VersionText> version;  // of the program's version resource; all of them must agree
    std::initializer_list<u64> commandLineTokens;  // in lower case
};

std::span<const ApplicationRecord> KnownApplications();

// Returns the application whose program has this name, in upper or lower case; 0 if there is none.
u32 ApplicationByProgramName(std::string_view name);

}  // namespace BRIVO
