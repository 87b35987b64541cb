#include "ml/dstorage.h"
#include "sim/modules/video_control.h"
#include "sim/slots.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"

namespace ml_test {
namespace {

namespace guid = sim::guid;
using Parameter = ddi::MetaCommandParameterDesc;
using Type = ddi::MetaCommandParameterType;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr ddi::Guid UnknownOperator{
    0x1E52EBAB, 0x25BA, 0x463A, {0xA2, 0x85, 0x0A, 0x78, 0x8E, 0xEF, 0x5D, 0x02}};

std::string Narrow(std::u16string_view text) {
    return {text.begin(), text.end()};
}

class EnumerationTest : public sim::ApplicationTest {
  protected:
    std::vector<Parameter> List(const ddi::Guid& id, Stage stage) {
        return sim::ParametersOf(app->device, id, stage);
    }

    // "name" for an integer, "name<" for a resource that is read, ">" written, "<>" both.
    std::string Summary(const ddi::Guid& id, Stage stage) {
        std::string summary;
        u32 offset = 0;
        for (const Parameter& parameter : List(id, stage)) {
            const bool isResource = parameter.Type == Type::GpuDescriptorHandle;
            EXPECT_EQ(parameter.RequiredResourceState, isResource ? 8u : 0u);
            EXPECT_EQ(parameter.StructureOffset, std::exchange(offset, offset + 8));
            std::string name = Narrow(parameter.Name);
            if (name.ends_with("Resource")) name.replace(name.size() - 8, 8, "R");
            summary += name +
                       (isResource ? std::array{"", "<", ">", "<>"}[static_cast<u32>(parameter.Flags)] : "") +
                       " ";
        }
        return summary;
    }
};

TEST_F(EnumerationTest, EachInterfaceHasItsOperators) {
    using enum ddi::InterfaceVersion;
    const struct {
        ddi::Guid id;
        const char* name;
        u32 from;
        std::size_t privateSize;
    } operators[] = {
        {guid::LegacyConvolution, "Conv (Convolution)", 0xC0032, 130912},
        {guid::LegacyGemm, "GEMM (General matrix multiply)", 0xC0032, 38128},
        {guid::LegacyPooling, "Pooling", 0xC0032, 19408},
        {guid::Convolution, "Conv (Convolution)", 0xC003C, 130912},
        {guid::Gemm, "GEMM (General matrix multiply)", 0xC003C, 38128},
        {guid::Mvn, "MVN (Mean Variance Normalization)", 0xC003C, 19680},
        {guid::Pooling, "Pooling", 0xC003C, 19408},
        {guid::Lstm, "LSTM (Long Short-Term Memory)", 0xC0046, 115184},
        {guid::DStorageCustom, "DStorageCustom Metacommand", 0xC0032, 0},
    };
    for (const auto& [interface, expected] :
         {std::pair{Interface50, 4u}, {Interface60, 8u}, {Interface70, 9u}, {Interface80, 9u}}) {
        const sim::Device device(app->adapter, ddi::DdiVersion::Of(interface, ddi::DdiVersion::LastBuild));
        u32 count = 99;
        ASSERT_EQ(device.Call(slot::EnumerateMetaCommands, &count, nullptr), S_OK);
        ASSERT_EQ(count, expected);
        std::vector<ddi::MetaCommandDescription> listed(count);
        ASSERT_EQ(device.Call(slot::EnumerateMetaCommands, &count, listed.data()), S_OK);
        auto next = listed.begin();
        for (const auto& op : operators) {
            if (op.from > interface) continue;
            EXPECT_EQ(next->Id, op.id);
            EXPECT_EQ(Narrow(next->Name), op.name);
            EXPECT_EQ(next->InitializationDirtyState, 0x1020u);
            EXPECT_EQ(next++->ExecutionDirtyState, 0x1020u);
            EXPECT_EQ(device.Call(slot::CalcPrivateMetaCommandSize, op.id, 1, &count, 0), op.privateSize);
        }
    }
}

TEST_F(EnumerationTest, WritesNoMoreThanItIsAskedFor) {
    std::array<ddi::MetaCommandDescription, 3> listed{};
    u32 count = 2;
    EXPECT_EQ(app->device.Call(slot::EnumerateMetaCommands, &count, listed.data()), S_OK);
    EXPECT_EQ(listed[1].Id, guid::LegacyGemm);
    EXPECT_EQ(listed[2].Name, nullptr);
    EXPECT_EQ(app->device.Call(slot::EnumerateMetaCommands, nullptr, listed.data()), E_INVALIDARG);
}

// Sets each field to its own offset, as the parameter list gives it. The tests then read the fields by name.
template <class Description>
struct Filled : Description {
    Filled(const std::vector<Parameter>& list, std::size_t count) {
        EXPECT_EQ(list.size(), count);
        u32 offset = 0;
        for (const Parameter& parameter : list) {
            EXPECT_EQ(parameter.StructureOffset, offset);
            EXPECT_EQ(parameter.Flags, ddi::MetaCommandParameterFlags::Input);
            names[offset] = Narrow(parameter.Name);
            void* const bytes = static_cast<Description*>(this);
            if (parameter.Type == Type::Float) base::Store<f32>(bytes, offset, static_cast<f32>(offset));
            if (parameter.Type == Type::Uint64) base::Store<u64>(bytes, offset, offset);
            offset += parameter.Type == Type::Float ? 4 : 8;
        }
        EXPECT_EQ(offset, PackedSize<Description>());
    }
    template <class... Fields>
    std::string NamesOf(Fields... fields) {
        return ((names[static_cast<u64>(fields)] + " ") + ...);
    }
    std::map<u64, std::string> names;
};

TEST_F(EnumerationTest, CreationListsAgreeWithTheStructures) {
    Filled<GemmCreateDesc> gemm(List(guid::Gemm, Stage::Creation), 91);
    EXPECT_EQ(
        gemm.NamesOf(gemm.ADesc.Flags, gemm.ADesc.DimensionCount, gemm.BDesc.Size[4], gemm.BDesc.Stride[1],
                     gemm.CDesc.StrideAlignment[2], gemm.CDesc.BaseAlignmentInBytes, gemm.CDesc.IsNull,
                     gemm.OutputDesc.PhysicalSizeInElements),
        "ADesc.Flags ADesc.DimensionCount BDesc.Size[4] BDesc.Stride[1] CDesc.StrideAlignment[2] "
        "CDesc.BaseAlignmentInBytes CDesc.IsNull OutputDesc.PhysicalSizeInElements ");
    EXPECT_EQ(gemm.NamesOf(gemm.Attributes.BTransform, gemm.Attributes.Beta,
                           gemm.Attributes.Activation.Second, gemm.Attributes.Activation.IsNull),
              "Attributes.BTransform Attributes.Beta Attributes.Activation.Params.second "
              "Attributes.Activation.IsNull ");

    Filled<LegacyGemmCreateDesc> oldGemm(List(guid::LegacyGemm, Stage::Creation), 67);
    EXPECT_EQ(
        oldGemm.NamesOf(oldGemm.ADesc.Flags, oldGemm.BDesc.Stride[0], oldGemm.CDesc.IsNull,
                        oldGemm.OutputDesc.Size[0], oldGemm.Attributes.ATransform, oldGemm.Attributes.Alpha),
        "DescA.Flags DescB.Stride[0] DescC.IsNull DescOut.Size[0] TransA Alpha ");

    Filled<ConvolutionCreateDesc> conv(List(guid::Convolution, Stage::Creation), 108);
    EXPECT_EQ(conv.NamesOf(conv.FilterDesc.DataType, conv.BiasDesc.IsNull, conv.Attributes.Direction,
                           conv.Attributes.Dilation[1], conv.Attributes.EndPadding[2],
                           conv.Attributes.OutputPadding[4], conv.Attributes.GroupCount),
              "FilterDesc.DataType BiasDesc.IsNull Attributes.Direction Attributes.Dilation[1] "
              "Attributes.EndPadding[2] Attributes.OutputPadding[4] Attributes.GroupCount ");

    Filled<LegacyConvolutionCreateDesc> oldConv(List(guid::LegacyConvolution, Stage::Creation), 84);
    EXPECT_EQ(oldConv.NamesOf(oldConv.FilterDesc.Layout, oldConv.Attributes.Stride[2],
                              oldConv.Attributes.Activation.First),
              "DescFilter.Layout Stride[2] Activation.Params.first ");

    Filled<PoolingCreateDesc> pool(List(guid::Pooling, Stage::Creation), 56);
    EXPECT_EQ(pool.NamesOf(pool.Attributes.Function, pool.Attributes.WindowSize[1],
                           pool.Attributes.StartPadding[0]),
              "Attributes.Function Attributes.WindowSize[1] Attributes.StartPadding[0] ");

    Filled<LegacyPoolingCreateDesc> oldPool(List(guid::LegacyPooling, Stage::Creation), 44);
    EXPECT_EQ(oldPool.NamesOf(oldPool.Function, oldPool.OutputDesc.Size[3], oldPool.WindowSize[1],
                              oldPool.EndPadding[0]),
              "Function DescOut.Size[3] WindowSize[1] EndPadding[0] ");

    Filled<MvnCreateDesc> mvn(List(guid::Mvn, Stage::Creation), 91);
    EXPECT_EQ(mvn.NamesOf(mvn.ScaleDesc.IsNull, mvn.Attributes.CrossChannel, mvn.Attributes.Epsilon,
                          mvn.Attributes.BindFlags),
              "ScaleDesc.IsNull Attributes.CrossChannel Attributes.Epsilon Attributes.BindFlags ");

    Filled<LstmCreateDesc> lstm(List(guid::Lstm, Stage::Creation), 252);
    EXPECT_EQ(lstm.NamesOf(lstm.RecurrenceDesc.Flags, lstm.CellMemInitDesc.IsNull,
                           lstm.SingleOutputDesc.IsNull, lstm.Attributes.Activation[5].First,
                           lstm.Attributes.ClipThreshold, lstm.Attributes.CoupleInputForget),
              "RecurrenceDesc.Flags CellMemInitDesc.IsNull SingleOutputDesc.IsNull "
              "Attributes.Activation[5].Params.first Attributes.ClipThreshold Attributes.CoupleInputForget ");
}

TEST_F(EnumerationTest, ListsTheResourcesOfEachStage) {
    const std::string Scratch = "PersistentR<> TemporaryR<> ", Persistent = "PersistentR<> ";
    const std::string Convolution = "InputR< FilterR< BiasR< OutputR> " + Scratch;
    const std::string Gemm = "AR< BR< CR< OutputR> " + Scratch, Pooling = "InputR< OutputR> " + Scratch;
    const std::tuple<ddi::Guid, std::string, std::string> cases[] = {
        {guid::LegacyConvolution, Persistent, Convolution},
        {guid::LegacyGemm, Persistent, Gemm},
        {guid::LegacyPooling, Persistent, Pooling},
        {guid::Convolution, "InputR<> FilterR<> BiasR<> " + Scratch, Convolution},
        {guid::Gemm, "AR<> BR<> CR<> " + Scratch, Gemm},
        {guid::Mvn, "InputR<> ScaleR<> BiasR<> " + Scratch, "InputR< ScaleR< BiasR< OutputR> " + Scratch},
        {guid::Pooling, "InputR<> " + Scratch, Pooling},
        {guid::Lstm,
         "InputR<> WeightR<> RecurrenceR<> BiasR<> HiddenInitR<> CellMemInitR<> SequenceLengthsR<> "
         "PeepholeR<> " +
             Scratch,
         "InputR< WeightR< RecurrenceR< BiasR< HiddenInitR< CellMemInitR< SequenceLengthsR< PeepholeR< "
         "SingleOutputR> SequenceOutputR> CellSingleOutputR> " +
             Scratch},
        {guid::DStorageCustom, "",
         "InputBuffer< InputBufferSize OutputBuffer> OutputBufferSize ControlBuffer<> ControlBufferSize "
         "ScratchBuffer<> ScratchBufferSize StreamCount "},
    };
    for (const auto& [id, initialization, execution] : cases) {
        EXPECT_EQ(Summary(id, Stage::Initialization), initialization);
        EXPECT_EQ(Summary(id, Stage::Execution), execution);
    }
    EXPECT_EQ(Summary(guid::DStorageCustom, Stage::Creation), "MaxStreams ");
}

TEST_F(EnumerationTest, DecompressionSizesItsFourBuffersAndIsNeverExecuted) {
    BRIVO::HandleRecord record;
    BRIVO::CreateThroughRecord<BRIVO::DStorageMetaCommand>(&record, 3);
    const auto sizesAt = [&](Stage stage) {
        std::array<u64, 5> sizes{1, 1, 1, 1, 1};
        for (u32 i = 0; i < sizes.size(); ++i)
            app->device.Entry(slot::GetMetaCommandRequiredParameterInfo)(&record, stage, i, &sizes[i]);
        return sizes;
    };
    EXPECT_THAT(sizesAt(Stage::Execution), ElementsAre(0x8000000, 0x10000000, 28, 12, 1));
    EXPECT_THAT(sizesAt(Stage::Initialization), testing::Each(1));

    const std::array<u64, 9> parameters{};
    const sim::CommandList list = NewList();
    list.Call(slot::ExecuteMetaCommand, &record, parameters.data(), sizeof parameters);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(DXGI_ERROR_UNSUPPORTED));

    app->device.Call(slot::DestroyMetaCommand, &record);
    EXPECT_EQ(record.object, nullptr);
}

TEST_F(EnumerationTest, AnInvalidQueryWritesNothing) {
    const std::tuple<ddi::Guid, Stage, HRESULT> cases[] = {
        {guid::Gemm, Stage::Execution, DXGI_ERROR_UNSUPPORTED},
        {guid::Gemm, Stage{3}, DXGI_ERROR_UNSUPPORTED},
        {guid::DStorageCustom, Stage::Execution, S_OK},
        {guid::DStorageCustom, Stage::Initialization, S_OK},
        {guid::DStorageCustom, Stage{3}, DXGI_ERROR_UNSUPPORTED},
        {guid::Video, Stage{3}, S_OK},
        {UnknownOperator, Stage::Creation, S_OK},
    };
    for (const auto& [id, stage, result] : cases) {
        std::array<Parameter, 16> parameters{};
        u32 count = parameters.size();
        EXPECT_EQ(
            app->device.Call(slot::EnumerateMetaCommandParameters, id, stage, &count, parameters.data()),
            result);
        EXPECT_EQ(app->device.Call(slot::EnumerateMetaCommandParameters, id, stage, nullptr, nullptr),
                  result);
        EXPECT_EQ(count, parameters.size());
        EXPECT_EQ(parameters[0].Name, nullptr);
    }
}

TEST_F(EnumerationTest, AnAdapterWithoutMetaCommandsOffersNone) {
    StartOn(sim::FrontEnd().Without(sim::Switch::MetaCommands));
    const GemmCreateDesc gemm = DescribeGemm();
    u32 count = 7;
    EXPECT_EQ(app->device.Call(slot::EnumerateMetaCommands, &count, nullptr), S_OK);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(app->device.Call(slot::EnumerateMetaCommands, nullptr, nullptr), DXGI_ERROR_UNSUPPORTED);
    EXPECT_EQ(
        app->device.Call(slot::EnumerateMetaCommandParameters, guid::Gemm, Stage::Creation, &count, nullptr),
        DXGI_ERROR_UNSUPPORTED);
    EXPECT_EQ(app->device.Call(slot::CalcPrivateMetaCommandSize, guid::Gemm, 1, &gemm, sizeof gemm), 0u);
    EXPECT_EQ(sim::MetaCommand(app->device, guid::Gemm, &gemm, sizeof gemm).Result(), DXGI_ERROR_UNSUPPORTED);
}

TEST_F(EnumerationTest, TheVideoModuleIsCalledForAllMetaCommandsButDecompression) {
    sim::Video().Reset();
    ASSERT_EQ(app->adapter.LoadVideoModule(), S_OK);
    sim::Video().answer = 100;
    const GemmCreateDesc gemm = DescribeGemm();
    const struct {
        ddi::Guid id;
        std::size_t privateSize;
        HRESULT result;
        std::vector<std::size_t> calls;
    } cases[] = {{guid::Gemm, 38228, S_OK, {101, 102, 103}},
                 {guid::Video, 100, DXGI_ERROR_UNSUPPORTED, {101, 102}},
                 {UnknownOperator, 0, DXGI_ERROR_UNSUPPORTED, {102}},
                 {guid::DStorageCustom, 0, DXGI_ERROR_UNSUPPORTED, {}}};
    for (const auto& each : cases) {
        EXPECT_EQ(app->device.Call(slot::CalcPrivateMetaCommandSize, each.id, 1, &gemm, sizeof gemm),
                  each.privateSize);
        sim::Video().TakeCalls();
        EXPECT_EQ(sim::MetaCommand(app->device, each.id, &gemm, sizeof gemm).Result(), each.result);
        EXPECT_EQ(sim::Video().TakeCalls(), each.calls);
    }
    u32 count = 0;
    app->device.Call(slot::EnumerateMetaCommands, &count, nullptr);
    app->device.Call(slot::EnumerateMetaCommandParameters, UnknownOperator, Stage::Creation, &count, nullptr);
    EXPECT_THAT(sim::Video().TakeCalls(), ElementsAre(99, 100));
    sim::Video().Reset();
}

TEST_F(EnumerationTest, CreationReadsNoMoreThanItWasGiven) {
    const GemmCreateDesc gemm = DescribeGemm();
    EXPECT_EQ(sim::MetaCommand(app->device, guid::Gemm, &gemm, sizeof gemm - 1).Result(), E_INVALIDARG);
    EXPECT_EQ(sim::MetaCommand(app->device, guid::Gemm, &gemm, 0).Result(), S_OK);
    EXPECT_THAT(Errors(), IsEmpty());
    EXPECT_EQ(sim::MetaCommand(app->device, guid::Gemm, nullptr, 0).Result(), E_INVALIDARG);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
}

}  // namespace
}  // namespace ml_test
