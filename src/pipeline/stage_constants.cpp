#include "pipeline/stage_constants.h"

#include "siblings/compiled_programs.h"

namespace BRIVO {

using siblings::DriverConstant;
using siblings::ProgramTail;

namespace {

std::optional<u32> OffsetOf(const ProgramTail& program, DriverConstant constant) {
    if (constant.isUsed == 0) return std::nullopt;
    return u32{program.auxEntries.data[constant.entry].offset};
}

// Ignores a buffer whose address would lie outside the root arguments.
StageConstants::RootBuffer RootBufferOf(siblings::RootConstantBuffer buffer, u32 argumentBytes) {
    if (buffer.registers == 0 || buffer.rootOffset + sizeof(u64) > argumentBytes) return {};
    return {buffer.rootOffset, buffer.offset, buffer.registers};
}

}  // namespace

std::optional<u32> WriteDriverConstants(const ProgramTail& program, const DriverValues& values, u8* block) {
    if (const auto offset = OffsetOf(program, program.addressA))
        base::Store<u64>(block, *offset, base::CanonicalAddress(values.dataAddress));
    if (const auto offset = OffsetOf(program, program.addressC))
        base::Store<u64>(block, *offset, base::CanonicalAddress(values.workAddress));
    if (const auto offset = OffsetOf(program, program.valueD))
        base::Store<u32>(block, *offset, values.firstSampler);
    return OffsetOf(program, program.heapBase);
}

void DescribeStageConstants(Stage stage, const ProgramTail& program, const DriverValues& values,
                            u32 argumentBytes, StageConstants& constants) {
    if (program.driverConstantSlots != 0) {
        constants.block.resize(program.driverConstantSlots * RegisterBytes);
        constants.heapAddress = WriteDriverConstants(program, values, constants.block.data());
    }
    constants.buffer3 = RootBufferOf(program.rootConstantBuffers[0], argumentBytes);
    constants.buffer2 = RootBufferOf(program.rootConstantBuffers[1], argumentBytes);

    const auto ownConstant = [&](u32 index) { return OffsetOf(program, program.stageConstants[index]); };
    if (stage == Stage::Pixel) {
        constants.stencilReference = ownConstant(0);
    } else if (stage == Stage::Vertex && ownConstant(0) && ownConstant(1) && ownConstant(2)) {
        constants.views = {*ownConstant(0), *ownConstant(1), *ownConstant(2)};
    } else if (stage == Stage::Hull || stage == Stage::Geometry) {
        constants.readsThroughBindingTable = program.readsThroughBindingTable != 0;
    }
}

}  // namespace BRIVO
