#pragma once

#include <array>
#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

class CommandList;

// The memory that command lists record into, a pool for each purpose. A list returns its memory when it is
// closed. The pools reuse it only after the allocator is reset, with which the application confirms that the
// GPU is done with it.
class CommandAllocator {
  public:
    explicit CommandAllocator(const RuntimeMemory& memory);
    // Abandons the lists that are still open: they become closed and empty.
    ~CommandAllocator();

    // A list calls Attach when it is reset, and Detach when it is closed or abandoned. The application uses
    // an allocator on one thread at a time.
    void Attach(CommandList& list);
    void Detach(CommandList& list) noexcept;

    void ResetCommandAllocatorPools();
    // All pools but `generatedCommands`, in the order in which debugging tools list their memory.
    std::array<GpuPool*, 9> ListedPools();

    GpuPool commands;
    GpuPool surfaceStates;
    GpuPool dynamicState;
    GpuPool constants;
    GpuPool pushConstants;
    GpuPool rootArguments;
    GpuPool rootValues;
    GpuPool generatedCommands;
    GpuPool vertices;
    GpuPool timestamps;

  private:
    std::vector<CommandList*> openLists_;
};

// Newer versions of the driver interface pass a pool when they reset a list. The pool refers to the allocator
// that the application set last.
struct CommandPool {
    CommandAllocator* allocator = nullptr;
};

}  // namespace BRIVO
