#pragma once

#include "base/types.h"
#include "platform/export.h"

namespace platform {

inline constexpr std::size_t PageSize = 4096;

// Reserves address space without memory, or returns null. Committed pages are zero and writable.
PLATFORM_API void* ReserveMemory(std::size_t size);
PLATFORM_API bool CommitMemory(void* address, std::size_t size);
PLATFORM_API void DecommitMemory(void* address, std::size_t size);
PLATFORM_API void ReleaseMemory(void* address, std::size_t size);

}  // namespace platform
