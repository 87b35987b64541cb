#include "cmdlist/command_allocator.h"

#include "cmdlist/command_list.h"

namespace BRIVO {

CommandAllocator::CommandAllocator(const RuntimeMemory& memory)
    : commands(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer),
      surfaceStates(memory, MemoryKind::Buffer, MemoryUsage::SurfaceStates),
      dynamicState(memory, MemoryKind::DynamicState),
      constants(memory, MemoryKind::Constants),
      pushConstants(memory, MemoryKind::Buffer, MemoryUsage::ConstantBuffer),
      rootArguments(memory, MemoryKind::Buffer, MemoryUsage::RootArguments),
      rootValues(memory, MemoryKind::Cpu),
      generatedCommands(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer),
      vertices(memory, MemoryKind::Buffer, MemoryUsage::VertexBuffer),
      timestamps(memory, MemoryKind::Buffer, MemoryUsage::Timestamps) {}

CommandAllocator::~CommandAllocator() {
    while (!openLists_.empty()) openLists_.back()->Abandon();
}

void CommandAllocator::Attach(CommandList& list) {
    openLists_.push_back(&list);
}

void CommandAllocator::Detach(CommandList& list) noexcept {
    std::erase(openLists_, &list);
}

std::array<GpuPool*, 9> CommandAllocator::ListedPools() {
    return {&commands,     &timestamps, &surfaceStates, &rootArguments, &pushConstants,
            &dynamicState, &constants,  &rootValues,    &vertices};
}

void CommandAllocator::ResetCommandAllocatorPools() {
    for (GpuPool* pool : ListedPools()) pool->RecycleBlocks();
    generatedCommands.RecycleBlocks();
}

}  // namespace BRIVO
