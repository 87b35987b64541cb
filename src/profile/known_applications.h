#pragma once

#include <initializer_list>
#include <span>
#include <string_view>

#include "profile/program_names.h"

namespace BRIVO {

// How to recognize one application, even if its file was renamed. The hashes are CityHash64 of the texts,
// in their original case.
struct ApplicationRecord {
    struct VersionText {
        const char* name;  // such as "ProductName" or "FileDescription"
        u64 hash;
    };
    Application application;
    std::initializer_list<u64> executableNames;    // without extension
    std::initializer_list<u64> modulePathParts;    // folders and files in the paths of loaded modules
    std::initializer_list<VersionText> version;    // of the program's version resource; all must match
    std::initializer_list<u64> commandLineTokens;  // in lower case
};

std::span<const ApplicationRecord> KnownApplications();

// Returns the application whose program has this name, in upper or lower case; 0 if there is none.
u32 ApplicationByProgramName(std::string_view name);

}  // namespace BRIVO
