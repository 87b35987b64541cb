#pragma once

#include "ml/meta_command.h"

namespace BRIVO {

// The `Legacy` kinds are the operators' first GUIDs, which take an older form of the creation structure.
enum class MetaCommandKind : u32 {
    LegacyConvolution,
    LegacyGemm,
    LegacyPooling,
    Convolution,
    Gemm,
    Mvn,
    Pooling,
    Lstm,
    DStorageCustom,  // is listed and described, but cannot be created
    Video,           // belongs to the video module
};

// Everything that the driver knows about one GUID.
struct Operator {
    using Create = void(HandleRecord*, const OperatorParameters&, Device&, const CreationRequest&);
    using Query = HRESULT(const ddi::MetaCommandQueryData&, const MlHardware&);

    MetaCommandKind kind;
    ddi::Guid id;
    const char16_t* displayName;
    u32 firstInterface;
    std::size_t privateSize;
    const OperatorParameters* parameters;
    Create* create = nullptr;
    Query* query = nullptr;

    bool IsLegacy() const { return kind < MetaCommandKind::Convolution; }
};

// In the order of the kinds.
std::span<const Operator> Operators();
// Returns null for a GUID that Operators() does not have.
const Operator* IdentifyMetaCommandGuid(const ddi::Guid& id);

// The names in the list live as long as the driver is loaded.
std::span<const ddi::MetaCommandParameterDesc> ParametersOf(const Operator& op, ddi::MetaCommandStage stage);

// The adapter's capability query for meta-commands.
HRESULT QueryMetaCommand(const ddi::MetaCommandQueryData& data, const Adapter& adapter);

}  // namespace BRIVO
