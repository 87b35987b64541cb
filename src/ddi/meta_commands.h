#pragma once

#include <array>
#include <bit>

#include "base/types.h"

// What the runtime and the driver exchange about meta-commands, whatever the operator. The structures of each
// operator are in ml/, beside its code.

namespace ddi {

struct Guid {
    u32 data1;
    u16 data2;
    u16 data3;
    std::array<u8, 8> data4;
    constexpr bool operator==(const Guid& other) const {
        return data1 == other.data1 && data2 == other.data2 && data3 == other.data3 &&
               std::bit_cast<u64>(data4) == std::bit_cast<u64>(other.data4);
    }
};
static_assert(sizeof(Guid) == 16);

struct MetaCommandDescription {
    // Bits of the two dirty states, which the runtime has to set again after a meta-command.
    static constexpr u32 ComputeRootSignature = 0x20, PipelineState = 0x1000;

    Guid Id;
    const char16_t* Name;
    u32 InitializationDirtyState;
    u32 ExecutionDirtyState;
};
static_assert(sizeof(MetaCommandDescription) == 32);

enum class MetaCommandStage : u32 { Creation, Initialization, Execution };
inline constexpr u32 MetaCommandStageCount = 3;

enum class MetaCommandParameterType : u32 { Float = 0, Uint64 = 1, GpuDescriptorHandle = 4 };
enum class MetaCommandParameterFlags : u32 { Input = 1, Output = 2, InputOutput = 3 };

struct MetaCommandParameterDesc {
    static constexpr u32 UnorderedAccess = 8;  // the `RequiredResourceState` of all resources

    const char16_t* Name;
    MetaCommandParameterType Type;
    MetaCommandParameterFlags Flags;
    u32 RequiredResourceState;
    u32 StructureOffset;
};
static_assert(sizeof(MetaCommandParameterDesc) == 24);

// The data of the capability query. A size of 0 means that the caller has not set it, and is accepted.
struct MetaCommandQueryData {
    Guid CommandId;
    const void* QueryInput;
    std::size_t QueryInputSize;
    void* QueryOutput;
    std::size_t QueryOutputSize;
};
static_assert(sizeof(MetaCommandQueryData) == 48);

}  // namespace ddi
