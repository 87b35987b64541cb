#include "sim/modules/zsb64.dll/graphics_stages.h"

#include <algorithm>

#include "base/bytes.h"

// The commands are written as numbers: with the driver's own field declarations, errors in these would not be
// noticed.

namespace sim {

using namespace siblings;

namespace {

constexpr u32 Threads = 4;  // of every stage

// Not in the order of the fields, because a real compiler's list would not be either.
constexpr ProgramAuxEntry ConstantPlaces[] = {
    {offsetof(DriverConstants, views) + 8},    {offsetof(DriverConstants, views) + 4},
    {offsetof(DriverConstants, views)},        {offsetof(DriverConstants, stencilReference)},
    {offsetof(DriverConstants, firstSampler)}, {offsetof(DriverConstants, workAddress)},
    {offsetof(DriverConstants, dataAddress)},  {offsetof(DriverConstants, heapAddress)},
};

DriverConstant RequestConstant(ProgramTail& tail, u32 offset) {
    tail.auxEntries = {ConstantPlaces, std::size(ConstantPlaces)};
    tail.driverConstantSlots = sizeof(DriverConstants) / 32;
    const auto place =
        std::ranges::find_if(ConstantPlaces, [=](const auto& entry) { return entry.offset == offset; });
    return {1, static_cast<u8>(place - ConstantPlaces)};
}

RootConstantBuffer Pushed(ShaderTraits::RootBuffer buffer) {
    return {static_cast<u16>(buffer.rootOffset), buffer.offset, static_cast<u16>(buffer.registers)};
}

template <class Record>
void EncodeCommon(Record& program, const StageJob& job) {
    const ShaderTraits& traits = job.traits;
    program.head.scratchBytes = traits.scratchBytes;
    program.head.writesArrayIndex = traits.writesArrayIndex != 0;
    program.head.writesViewportIndex = traits.writesViewportIndex != 0;
    ProgramTail& tail = program.tail;
    tail.rootConstantBuffers[0] = Pushed(traits.buffer3);
    tail.rootConstantBuffers[1] = Pushed(traits.buffer2);
    tail.readsThroughBindingTable = traits.readsThroughBindingTable != 0;
    if (traits.readsDriverConstants == 0) return;
    tail.heapBase = RequestConstant(tail, offsetof(DriverConstants, heapAddress));
    tail.addressA = RequestConstant(tail, offsetof(DriverConstants, dataAddress));
    tail.addressC = RequestConstant(tail, offsetof(DriverConstants, workAddress));
    tail.valueD = RequestConstant(tail, offsetof(DriverConstants, firstSampler));
    tail.data = {job.keep(&job.codeHash, sizeof job.codeHash), sizeof job.codeHash};
}

u32 ScratchCode(const StageJob& job) {
    return job.traits.scratchBytes != 0 ? std::countr_zero(job.traits.scratchBytes / 1024) : 0;
}

// A stage's command says how many entries its binding table has.
u32 TableEntries(const StageJob& job) {
    return job.traits.readsThroughBindingTable != 0 ? 2 << 18 : 0;
}

u32 EntrySize(const StageJob& job, u32 usual) {
    return job.traits.entrySize != 0 ? job.traits.entrySize : usual;
}

// The stage before this one is compiled for the inputs that this one reads.
template <class Linkage>
void Link(Linkage& linkage, u8* area, const StageJob& job) {
    linkage.isValid = job.traits.inputs != 0;
    base::Store<u32>(area, 0, job.traits.inputs);
}

}  // namespace

ShaderTraits TraitsOf(const void* code) {
    constexpr std::size_t HeadBytes = 8;
    if (code == nullptr || base::Load<u32>(code, 4) * sizeof(u32) != HeadBytes + sizeof(ShaderTraits))
        return {};
    const auto traits = base::Load<ShaderTraits>(code, HeadBytes);
    return traits.magic == ShaderTraits::Magic ? traits : ShaderTraits{};
}

void Encode(CompiledVsProgram& program, const StageJob& job) {
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
    program.vertexShader[0] = 0x78100007;
    program.vertexShader[4] = ScratchCode(job);
    program.vertexShader[7] = (Threads - 1) << 23 | 1;
    program.generatedValues[0] = 0x784A0000;
    program.entrySize = 2 * EntrySize(job, 1);
    program.usedElements = job.traits.inputs;
    for (u32 i = 0; i < 32; ++i) program.componentMasks[i] = base::Bit(job.traits.inputs, i) ? 0xF : 0;
    if (!job.hasViews && job.traits.readsViewIndex == 0) return;
    program.head.usesViewIndex = 1;
    for (u32 i = 0; i < 3; ++i)
        program.tail.stageConstants[i] =
            RequestConstant(program.tail, offsetof(DriverConstants, views) + 4 * i);
}

void Encode(CompiledHsProgram& program, const StageJob& job) {
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
    program.hullShader[0] = 0x781B0007;
    program.hullShader[1] = TableEntries(job);
    program.hullShader[2] = 1u << 31 | (Threads - 1) << 8;
    program.hullShader[5] = ScratchCode(job);
    program.tessellator[0] = 0x781C0002;
    program.tessellator[1] = 1;
    program.entrySize = 2 * EntrySize(job, 2);
    Link(program.linkage, program.linkage.areas[0], job);
}

void Encode(CompiledDsProgram& program, const StageJob& job) {
    const bool hasTwoKernels = (job.traits.widths & 4) != 0;
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
    if (hasTwoKernels) program.kernels[1] = job.makeKernel(4);
    program.domainShader[0] = 0x781D0009;
    program.domainShader[4] = ScratchCode(job);
    program.domainShader[7] = (Threads - 1) << 21 | (hasTwoKernels ? 2 : 1) << 3 | 1;
    program.entrySize = 2 * EntrySize(job, 2);
    Link(program.linkage, program.linkage.areas[0], job);
}

void Encode(CompiledGsProgram& program, const StageJob& job) {
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
    program.geometryShader[0] = 0x78110008;
    program.geometryShader[3] = TableEntries(job);
    program.geometryShader[4] = ScratchCode(job);
    program.geometryShader[7] = 1;
    program.geometryShader[8] = Threads - 1;
    program.entrySize = EntrySize(job, 2);
    Link(program.linkage.stage, program.linkage.stage.areas[0], job);
}

void Encode(CompiledPsProgram& program, const StageJob& job) {
    const u32 widths = job.traits.widths;
    EncodeCommon(program, job);
    if (std::has_single_bit(widths)) {
        program.kernels[0] = job.makeKernel(widths);
    } else {
        if ((widths & 8) != 0) program.kernels[0] = job.makeKernel(8);
        if ((widths & 32) != 0) program.kernels[1] = job.makeKernel(32);
        if ((widths & 16) != 0) program.kernels[2] = job.makeKernel(16);
    }
    program.pixelShader[0] = 0x7820000A;
    program.pixelShader[4] = ScratchCode(job);
    program.pixelShader[6] = (Threads - 1) << 23 | widths / 8;
    program.pixelExtra[0] = 0x784F0000;
    program.pixelExtra[1] = 1u << 31 | (job.traits.inputs != 0) << 8 | job.traits.pixelControl;
    program.pixelSetup[0] = 0x78140000;
    program.setupBackend[0] = 0x781F0004;
    program.setupBackend[1] = std::popcount(job.traits.inputs) << 22;
    Link(program.linkage, program.linkage.area, job);
    if (job.traits.readsDriverConstants != 0)
        program.tail.stageConstants[0] =
            RequestConstant(program.tail, offsetof(DriverConstants, stencilReference));
}

void Encode(CompiledAsProgram& program, const StageJob& job) {
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
}

void Encode(CompiledMsProgram& program, const StageJob& job) {
    EncodeCommon(program, job);
    program.kernels[0] = job.makeKernel(8);
    program.head.usesViewIndex = job.hasViews;
}

}  // namespace sim
