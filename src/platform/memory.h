#pragma once

#include "base/types.h"
#include "platform/export.h"

namespace platform {

inline constexpr std::size_t PageSize = 4096;

// Address space without memory behind it; null when there is none. Committed pages are zero and writable.
PLATFORM_API void* ReserveMemory(std::size_t size);
PLATFORM_API bool CommitMemory(void* address, std::size_t size);
PLATFORM_API void DecommitMemory(void* address, std::size_t size);
PLATFORM_API void ReleaseMemory(void* address, std::size_t size);

}  // namespace platform
