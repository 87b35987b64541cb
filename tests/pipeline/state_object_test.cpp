#include "pipeline/state_object.h"

#include "pipeline/root_signature.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using BRIVO::HandleRecord;
using Subobject = ddi::StateSubobject;

class StateObject : public sim::DeviceObject {
  public:
    StateObject(const sim::Device& device, const ddi::StateObjectDescription& description)
        : DeviceObject(device, slot::CalcPrivateStateObjectSize, slot::CreateStateObject,
                       slot::DestroyStateObject, description, device.GetRuntime().NewHandle()) {}
    StateObject(const sim::Device& device, const ddi::AddToStateObjectArguments& arguments)
        : DeviceObject(device, slot::CalcPrivateAddToStateObjectSize, slot::AddToStateObject,
                       slot::DestroyStateObject, arguments, device.GetRuntime().NewHandle()) {}

    u64 Hash() const { return BRIVO::ObjectFromHandle<BRIVO::StateObjectRecord>(Handle()).descriptionHash; }
};

// A subobject of each type, with its own copies of the names, and `garbage` between and after the fields.
struct RayPipeline {
    RayPipeline(const sim::Device& device, u8 garbage)
        : signature(device, Signature), collection(device, ddi::StateObjectDescription{1, 0, nullptr}) {
        std::memset(&d, garbage, sizeof d);
        d.flags = 4, d.nodes = garbage, d.rays = {2, 3}, d.sizes = {16, 8};
        d.global = signature.Handle(), d.local = nullptr;
        d.exported.name = names[0].c_str(), d.exported.rename = nullptr, d.exported.flags = 5;
        d.library.code = code, d.library.exports.count = 1, d.library.exports.exports = &d.exported;
        d.existing.collection = collection.Handle(), d.existing.exports.count = 0;
        d.group.name = names[1].c_str(), d.group.type = 1, d.group.flags = 8;
        d.group.anyHit = u"", d.group.closestHit = names[0].c_str(), d.group.intersection = nullptr;
        d.summarized.names[0] = names[0].c_str(), d.summarized.names[1] = names[1].c_str();
        d.summarized.subobjectCount = 6, d.summarized.flags = 7;
        d.summary.count = 1, d.summary.exports = &d.summarized, d.summary.flags = 9;
    }
    ddi::StateObjectDescription Description() const {
        return {3, static_cast<u32>(std::size(subobjects)), subobjects};
    }

    const sim::RootSignature signature;
    const StateObject collection;
    const std::u16string names[2] = {u"hit", u"go"};
    const u32 code[3] = {0x60063, 3, 42};
    struct {
        u32 flags, nodes;
        ddi::RayTracingPipelineConfiguration rays;
        ddi::RayTracingShaderConfiguration sizes;
        const HandleRecord *global, *local;
        ddi::ExportDescription exported;
        ddi::ShaderLibraryDescription library;
        ddi::ExistingCollectionDescription existing;
        ddi::HitGroupDescription group;
        ddi::ShaderExportSummaryDescription::Export summarized;
        ddi::ShaderExportSummaryDescription summary;
    } d;
    Subobject subobjects[11] = {{Subobject::Configuration, &d.flags},
                                {Subobject::GlobalRootSignature, &d.global},
                                {Subobject::LocalRootSignature, &d.local},
                                {Subobject::NodeMask, &d.nodes},
                                {Subobject::ShaderLibrary, &d.library},
                                {Subobject::ExistingCollection, &d.existing},
                                {Subobject::ShaderConfiguration, &d.sizes},
                                {Subobject::PipelineConfiguration, &d.rays},
                                {Subobject::HitGroup, &d.group},
                                {Subobject::ShaderExportSummary, &d.summary},
                                {Subobject::Type{7}, nullptr}};
};

// The hash of each list continues from that of the lists before it.
u64 ChainedHash(const std::vector<std::vector<u32>>& lists) {
    u64 hash = 0;
    for (const auto& words : lists) hash = HashWords(words.data(), words.size(), hash);
    return hash;
}

std::vector<u32> Halves(std::initializer_list<u64> values) {
    std::vector<u32> words;
    for (const u64 value : values)
        words.insert(words.end(), {static_cast<u32>(value), static_cast<u32>(value >> 32)});
    return words;
}

using StateObjectTest = PipelineTest;

TEST_F(StateObjectTest, TheHashDependsOnTheContentOfADescriptionNotItsAddress) {
    const RayPipeline first(app->device, 0x11), second(app->device, 0xEE);
    const u64 hit = ChainedHash({{0x00690068, 0x0074}}), go = ChainedHash({{0x006F0067}});
    const u64 signature =
        BRIVO::ObjectFromHandle<BRIVO::RootSignature>(first.signature.Handle()).SignatureHash();
    const u64 collection = ChainedHash({{1}, {0}});
    const auto hashWith = [&](u32 pipelineFlags) {
        return ChainedHash(
            {{3},
             {11},
             Halves({ChainedHash({{0}, {4}}), ChainedHash({{1}, Halves({signature})}),
                     ChainedHash({{2}, {0, 0}}), ChainedHash({{3}}),
                     ChainedHash({{5}, {0x60063, 3, 42}, {1}, Halves({hit, 0, 5})}),
                     ChainedHash({{6}, Halves({collection}), {0}}), ChainedHash({{9}, {16, 8}}),
                     ChainedHash({{10}, {2, pipelineFlags}}),
                     ChainedHash({{11}, Halves({go, 1, 0, hit, 0, 8})}),
                     ChainedHash({{0x100000}, {1}, Halves({hit, go, 6, 0, 7}), {9}}), ChainedHash({{7}})})});
    };
    const u64 expected = hashWith(3);
    EXPECT_EQ(StateObject(app->device, first.Description()).Hash(), expected);
    EXPECT_EQ(StateObject(app->device, second.Description()).Hash(), expected);

    const sim::Device older(app->adapter, ddi::DdiVersion::Of(ddi::Interface60, 4));
    EXPECT_EQ(StateObject(older, first.Description()).Hash(), hashWith(0)) << "its record has no such flags";

    const StateObject grown(app->device,
                            ddi::AddToStateObjectArguments{first.Description(), second.collection.Handle()});
    EXPECT_EQ(grown.Hash(), HashWords(Halves({collection}).data(), 2, expected));
}

TEST_F(StateObjectTest, AMissingObjectIsRefused) {
    RayPipeline pipeline(app->device, 0);
    const ddi::AddToStateObjectArguments addition{pipeline.Description(), nullptr};
    HandleRecord record{nullptr, {1, 2}};
    EXPECT_EQ(app->device.Call(slot::AddToStateObject, &addition, &record, 0), E_INVALIDARG);
    EXPECT_EQ(record.reserved[1], 2u) << "the record is left alone";

    pipeline.d.existing.collection = nullptr;
    const StateObject refused(app->device, pipeline.Description());
    EXPECT_EQ(refused.Result(), E_INVALIDARG);
    EXPECT_EQ(refused.Handle()->object, nullptr);
}

}  // namespace
}  // namespace state_test
