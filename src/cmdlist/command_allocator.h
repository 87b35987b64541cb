#pragma once

#include <array>
#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

class CommandList;

// The memory that command lists record into, a pool for each purpose. A list gives its memory back when it is
// closed. The memory keeps what was recorded until the application resets the allocator, and with that says
// that the GPU is done with it.
class CommandAllocator {
  public:
    explicit CommandAllocator(const RuntimeMemory& memory);
    // A list that is still open is left closed and empty.
    ~CommandAllocator();

    // From a list's reset to its close. The application uses an allocator on one thread at a time.
    void Attach(CommandList& list);
    void Detach(CommandList& list) noexcept;

    void ResetCommandAllocatorPools();
    // All but that of the generated commands, in the order in which debugging tools list their memory.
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

// What newer interfaces reset lists with: it stands for the allocator that the application chose last.
struct CommandPool {
    CommandAllocator* allocator = nullptr;
};

}  // namespace BRIVO
