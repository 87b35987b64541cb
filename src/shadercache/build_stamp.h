#pragma once

#include <array>

namespace ShaderCache {

// The date and time of a build, for example "Mar 32023095809" for 3 March 2023, 09:58:09. By default, a cache
// discards the files of other builds.
using BuildStamp = std::array<char, 15>;

extern const BuildStamp ThisBuild;

}  // namespace ShaderCache
