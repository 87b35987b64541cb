#include "sim/modules/zsb64.dll/token_kernels.h"

#include <algorithm>
#include <bit>

#include "sim/shader/instruction_set.h"

namespace sim {

using namespace shader;

namespace {

void AddTable(RegisterRanges& ranges, const ddi::RootParameter::Table& table, u32 argument) {
    constexpr u32 Appended = ~0u;
    constexpr RegisterClass Classes[] = {RegisterClass::ShaderResource, RegisterClass::UnorderedAccess,
                                         RegisterClass::ConstantBuffer};  // samplers are not used
    u32 descriptor = 0;
    for (const ddi::DescriptorRange& range : std::span(table.ranges, table.rangeCount)) {
        if (range.tableOffset != Appended) descriptor = range.tableOffset;
        if (const u32 type = static_cast<u32>(range.type); type < std::size(Classes)) {
            ranges.push_back({Classes[type], range.registerSpace, range.firstRegister, range.count,
                              RegisterRange::Place::Table, argument, descriptor, 0});
        }
        descriptor += range.count;
    }
}

template <class T>
void Append(std::vector<u8>& bytes, std::span<const T> values) {
    const u8* first = reinterpret_cast<const u8*>(values.data());
    std::copy_n(first, values.size_bytes(), std::back_inserter(bytes));
}

}  // namespace

void AddRanges(RegisterRanges& ranges, const ddi::RootParameter& parameter, u32 argument) {
    using ddi::RootParameter;
    if (parameter.type == RootParameter::DescriptorTable) return AddTable(ranges, parameter.table, argument);
    RegisterRange range{RegisterClass::ConstantBuffer,
                        parameter.use.registerSpace,
                        parameter.use.shaderRegister,
                        1,
                        RegisterRange::Place::Address,
                        argument,
                        0,
                        0};
    if (parameter.type == RootParameter::ShaderResourceView) range.registers = RegisterClass::ShaderResource;
    if (parameter.type == RootParameter::UnorderedAccessView)
        range.registers = RegisterClass::UnorderedAccess;
    if (parameter.type == RootParameter::Constants) {
        range.place = RegisterRange::Place::Constants;
        range.size = parameter.use.extra * u32{sizeof(u32)};
    }
    ranges.push_back(range);
}

void AddFlags(std::vector<u32>& flags, const ddi::RootParameter& parameter) {
    if (parameter.type == ddi::RootParameter::DescriptorTable) {
        for (const ddi::DescriptorRange& range :
             std::span(parameter.table.ranges, parameter.table.rangeCount))
            flags.push_back(range.flags);
    } else if (parameter.type != ddi::RootParameter::Constants) {
        flags.push_back(parameter.use.extra);
    }
}

std::vector<u8> BuildIn(const siblings::InternalKernelPatches& patches, u32 start, RegisterRanges& ranges) {
    const void* const buffers[] = {patches.commands, patches.commandPatches, patches.rootArgumentPatches,
                                   patches.header};
    std::vector<u8> constants;
    for (u32 i = 0; i < std::size(buffers); ++i) {
        const u32 argument = start + static_cast<u32>(constants.size());
        ranges.insert(ranges.begin(), {RegisterClass::ShaderResource, 0, i, 1,
                                       RegisterRange::Place::Constants, argument, 0, patches.bytes[i]});
        Append(constants, std::span(static_cast<const u8*>(buffers[i]), patches.bytes[i]));
    }
    constants.resize((constants.size() + 31) / 32 * 32);
    return constants;
}

// Whole shaders begin by declaring their global flags.
std::span<const u32> TokensOf(const void* code) {
    const u32* tokens = static_cast<const u32*>(code);
    if (tokens[1] <= HeadTokens) return {};
    const OpcodeToken first{tokens[HeadTokens]};
    if (first.Opcode() != Op::DclGlobalFlags || first.Length() != 1) return {};
    return {tokens, tokens[1]};
}

void PutTokenKernel(std::vector<u8>& code, std::span<const u32> tokens, const RegisterRanges& ranges) {
    const TokenKernel head{.rangeCount = static_cast<u32>(ranges.size()),
                           .tokenCount = static_cast<u32>(tokens.size())};
    code.resize(TokenKernel::Offset);
    Append(code, std::span(&head, 1));
    Append(code, std::span(ranges));
    Append(code, tokens);
}

void AskForSharing(siblings::CompiledCsProgram& program, std::span<const u32> tokens) {
    constexpr u32 LocalMemoryDword = 6, SizeShift = 16, HasBarriers = 1 << 21, Kilobyte = 1024;
    constexpr u32 Stride = 3, Count = 4;  // tokens of the declaration
    u32 bytes = 0, barriers = 0;
    for (std::size_t i = HeadTokens; i < tokens.size(); i += std::max(OpcodeToken{tokens[i]}.Length(), 1u)) {
        const Op opcode = OpcodeToken{tokens[i]}.Opcode();
        if (opcode == Op::Sync) barriers = HasBarriers;
        if (opcode == Op::DclTgsmStructured && i + Count < tokens.size())
            bytes += tokens[i + Stride] * tokens[i + Count];
    }
    const u32 sizeCode = bytes == 0 ? 0 : 1 + static_cast<u32>(std::bit_width((bytes - 1) / Kilobyte));
    program.interfaceDescriptor[LocalMemoryDword] |= barriers | sizeCode << SizeShift;
}

}  // namespace sim
