#include "ml/operators.h"

#include "core/adapter.h"
#include "ml/convolution/convolution_meta_command.h"
#include "ml/dstorage.h"
#include "ml/gemm/gemm_meta_command.h"
#include "ml/lstm/lstm_meta_command.h"
#include "ml/mvn/mvn_meta_command.h"
#include "ml/pooling/pooling_meta_command.h"

namespace BRIVO {

namespace {

using enum ddi::InterfaceVersion;
using enum MetaCommandKind;

template <class Object>
void Create(HandleRecord* record, const OperatorParameters& parameters, Device& device,
            const CreationRequest& request) {
    CreateThroughRecord<Object>(record, parameters, device, request);
}

constexpr auto ConvolutionName = u"Conv (Convolution)";
constexpr auto GemmName = u"GEMM (General matrix multiply)";
constexpr OperatorParameters NoParameters;

// clang-format off
constexpr Operator MetaCommandGuidTable[] = {
    {LegacyConvolution, {0x8D5FAE79, 0x108F, 0x42D7, {0xA9, 0x0A, 0x08, 0xDB, 0x67, 0xC8, 0x12, 0xB0}},
     ConvolutionName, Interface50, 130'912,
     &LegacyConvolutionParameters, Create<ConvolutionMetaCommand>},

    {LegacyGemm, {0x88685729, 0x4AEF, 0x42F5, {0xB3, 0x55, 0xEC, 0x7E, 0xB2, 0xA3, 0xC8, 0x1C}},
     GemmName, Interface50, 38'128,
     &LegacyGemmParameters, Create<GemmMetaCommand>},

    {LegacyPooling, {0x5428B5ED, 0x9F25, 0x4016, {0x80, 0x9D, 0x99, 0xB3, 0xE9, 0x8D, 0xBA, 0x86}},
     u"Pooling", Interface50, 19'408,
     &LegacyPoolingParameters, Create<PoolingMetaCommand>},

    {Convolution, {0x17804D6B, 0xEBFE, 0x426F, {0x88, 0xFC, 0xFE, 0xA7, 0x2E, 0x3F, 0x33, 0x56}},
     ConvolutionName, Interface60, 130'912,
     &ConvolutionParameters, Create<ConvolutionMetaCommand>, QueryConvolutionLayouts},

    {Gemm, {0x1E52EBAB, 0x25BA, 0x463A, {0xA2, 0x85, 0x0A, 0x78, 0x8E, 0xEF, 0x5D, 0x01}},
     GemmName, Interface60, 38'128,
     &GemmParameters, Create<GemmMetaCommand>, QueryGemmLayouts},

    {Mvn, {0x71FDE7BE, 0x1295, 0x4E13, {0x84, 0x7C, 0x40, 0x16, 0x45, 0xF8, 0x23, 0x5E}},
     u"MVN (Mean Variance Normalization)", Interface60, 19'680,
     &MvnParameters, Create<MvnMetaCommand>, QueryMvnLayouts},

    {Pooling, {0xFAF24E4F, 0xC6D0, 0x418F, {0xAE, 0xE1, 0x3D, 0xAE, 0xC7, 0xB6, 0x29, 0x1B}},
     u"Pooling", Interface60, 19'408,
     &PoolingParameters, Create<PoolingMetaCommand>, QueryPoolingLayouts},

    {Lstm, {0xDC6D11D0, 0x1264, 0x4DE4, {0xB6, 0x38, 0xB5, 0xBC, 0x22, 0xFC, 0x36, 0x1D}},
     u"LSTM (Long Short-Term Memory)", Interface70, 115'184,
     &LstmParameters, Create<LstmMetaCommand>, QueryLstmLayouts},

    {DStorageCustom, {0xCF72C406, 0x3DB8, 0x4FA4, {0xB9, 0x7D, 0x06, 0x49, 0x06, 0xCC, 0xEA, 0xEA}},
     u"DStorageCustom Metacommand", Interface50, 0,
     &DStorageParameters, nullptr, QueryDStorageLimits},

    {Video, {0x9C365CB6, 0xAF13, 0x49B6, {0xBA, 0x9C, 0x4B, 0x74, 0xE1, 0x0F, 0xCD, 0xE1}},
     u"", Interface50, 0,
     &NoParameters},
};
// clang-format on

// Returns the parameter lists of all operators: for each kind, one list for each stage.
std::vector<ParameterList> MakeParameterLists() {
    std::vector<ParameterList> lists;
    for (const Operator& op : MetaCommandGuidTable) {
        for (u32 stage = 0; stage < ddi::MetaCommandStageCount; ++stage)
            lists.emplace_back(op.parameters->Of(static_cast<ddi::MetaCommandStage>(stage)));
    }
    return lists;
}

}  // namespace

std::span<const Operator> Operators() {
    return MetaCommandGuidTable;
}

const Operator* IdentifyMetaCommandGuid(const ddi::Guid& id) {
    const Operator* op = std::ranges::find(MetaCommandGuidTable, id, &Operator::id);
    return op != std::end(MetaCommandGuidTable) ? op : nullptr;
}

std::span<const ddi::MetaCommandParameterDesc> ParametersOf(const Operator& op, ddi::MetaCommandStage stage) {
    static const std::vector<ParameterList> lists = MakeParameterLists();
    return lists[static_cast<u32>(op.kind) * ddi::MetaCommandStageCount + static_cast<u32>(stage)]
        .Descriptions();
}

HRESULT QueryMetaCommand(const ddi::MetaCommandQueryData& data, const Adapter& adapter) {
    const Operator* op = IdentifyMetaCommandGuid(data.CommandId);
    if (!adapter.switches.metaCommands || op == nullptr || op->query == nullptr) return E_INVALIDARG;
    if (data.QueryInput == nullptr || data.QueryOutput == nullptr) return E_INVALIDARG;
    return op->query(data, MlHardwareOf(adapter));
}

}  // namespace BRIVO
