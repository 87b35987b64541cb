#include "cmdlist/command_allocator.h"

namespace BRIVO {

CommandAllocator::CommandAllocator(const RuntimeMemory& memory)
    : commands(memory, MemoryKind::Buffer, 1),
      surfaceStates(memory, MemoryKind::Buffer, 35),
      dynamicState(memory, MemoryKind::DynamicState),
      constants(memory, MemoryKind::Constants),
      pushConstants(memory, MemoryKind::Buffer, 48),
      rootArguments(memory, MemoryKind::Buffer, 28),
      rootValues(memory, MemoryKind::Cpu),
      generatedCommands(memory, MemoryKind::Buffer, 1),
      vertices(memory, MemoryKind::Buffer, 73),
      timestamps(memory, MemoryKind::Buffer, 81) {}

std::array<GpuPool*, 10> CommandAllocator::Pools() {
    return {&commands,      &surfaceStates, &dynamicState,      &constants, &pushConstants,
            &rootArguments, &rootValues,    &generatedCommands, &vertices,  &timestamps};
}

void CommandAllocator::Reset() {
    for (GpuPool* pool : Pools()) pool->RecycleBlocks();
}

}  // namespace BRIVO
