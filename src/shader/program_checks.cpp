#include "shader/program_checks.h"

#include "gpu/commands/compute.h"
#include "gpu/commands/pipeline.h"

namespace BRIVO {

using namespace siblings;

namespace {

constexpr u32 SlotBytes = 32;

bool AreDriverConstantsInside(const ProgramTail& tail) {
    const auto isInside = [&](DriverConstant constant, u64 size) {
        return constant.isUsed == 0 || (constant.entry < tail.auxEntries.count &&
                                        tail.auxEntries.data[constant.entry].offset + size <=
                                            u64{tail.driverConstantSlots} * SlotBytes);
    };
    const auto areInside = [&](u64 size, auto... constants) { return (isInside(constants, size) && ...); };
    return areInside(sizeof(u64), tail.heapBase, tail.addressA, tail.addressB, tail.addressC) &&
           areInside(sizeof(u32), tail.valueD, tail.stageConstants[0], tail.stageConstants[1],
                     tail.stageConstants[2]);
}

template <class Record>
bool IsSound(const Record& program) {
    constexpr u32 MaxScratchBytes = 1024 << 11, MaxSlots = 4095;
    return HasKernel(program) && program.head.scratchBytes <= MaxScratchBytes &&
           program.tail.driverConstantSlots <= MaxSlots && AreDriverConstantsInside(program.tail);
}

template <class Record>
bool IsAbsentOrUsable(const Record& program) {
    return !HasKernel(program) || IsUsable(program);
}

}  // namespace

bool IsUsable(const CompiledVsProgram& program) {
    return IsSound(program) && IsHeaderOf<CmdVertexShader>(program.vertexShader[0]) &&
           IsHeaderOf<CmdVertexFetchSystemValues>(program.generatedValues[0]);
}

bool IsUsable(const CompiledHsProgram& program) {
    return IsSound(program) && IsHeaderOf<CmdHullShader>(program.hullShader[0]) &&
           IsHeaderOf<CmdTessellator>(program.tessellator[0]);
}

bool IsUsable(const CompiledDsProgram& program) {
    return IsSound(program) && IsHeaderOf<CmdDomainShader>(program.domainShader[0]);
}

bool IsUsable(const CompiledGsProgram& program) {
    return IsSound(program) && IsHeaderOf<CmdGeometryShader>(program.geometryShader[0]);
}

bool IsUsable(const CompiledPsProgram& program) {
    return IsSound(program) && IsHeaderOf<CmdPixelShader>(program.pixelShader[0]) &&
           IsHeaderOf<CmdPixelShaderExtra>(program.pixelExtra[0]) &&
           IsHeaderOf<CmdPixelWindow>(program.pixelSetup[0]) &&
           IsHeaderOf<CmdAttributeSetup>(program.setupBackend[0]);
}

bool IsUsable(const CompiledCsProgram& program) {
    constexpr u32 MaxConstantBytes = 0x1FFE0;
    const u64 knownBytes = u64{program.tail.driverConstantSlots} * SlotBytes + program.defaultConstants.count;
    return IsSound(program) && program.constantBytes <= MaxConstantBytes &&
           knownBytes <= program.constantBytes && IsHeaderOf<CmdComputeFrontEnd>(program.frontEnd[0]) &&
           IsHeaderOf<CmdComputeWalker>(program.walker[0], CmdComputeWalker::IsPredicated.Mask() |
                                                               CmdComputeWalker::IsIndirect.Mask());
}

bool IsUsable(const CompiledAsProgram& program) {
    return IsSound(program);
}

bool IsUsable(const CompiledMsProgram& program) {
    return IsSound(program);
}

bool IsUsable(const PipelineStageDescs& stages) {
    return (HasKernel(stages.mesh) || HasKernel(stages.amplification)) && IsAbsentOrUsable(stages.vertex) &&
           IsAbsentOrUsable(stages.hull) && IsAbsentOrUsable(stages.domain) &&
           IsAbsentOrUsable(stages.geometry) && IsAbsentOrUsable(stages.pixel) &&
           IsAbsentOrUsable(stages.amplification) && IsAbsentOrUsable(stages.mesh);
}

}  // namespace BRIVO
