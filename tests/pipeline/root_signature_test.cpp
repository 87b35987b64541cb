#include "pipeline/root_signature.h"

#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

class RootSignatureTest : public PipelineTest {
  protected:
    struct Hashes {
        u64 description;
        u64 signature;
    };
    Hashes HashesOf(std::span<const RootParameter> parameters, u32 flags = 0,
                    std::span<const ddi::StaticSampler> samplers = {}) const {
        const ddi::RootSignatureDescription description{static_cast<u32>(parameters.size()),
                                                        parameters.data(), static_cast<u32>(samplers.size()),
                                                        samplers.data(), flags};
        const sim::RootSignature signature(app->device, description);
        EXPECT_EQ(signature.Result(), S_OK);
        const auto& object = BRIVO::ObjectFromHandle<BRIVO::RootSignature>(signature.Handle());
        return {object.DescriptionHash(), object.SignatureHash()};
    }
};

TEST_F(RootSignatureTest, HashesWhatMatters) {
    const u32 flags = 5;
    const Hashes empty = HashesOf({}, flags);
    EXPECT_EQ(empty.description, 0u);
    EXPECT_EQ(empty.signature, HashWords(&flags, 1));

    const Hashes all = HashesOf(Parameters);
    std::vector<RootParameter> changed(std::begin(Parameters), std::end(Parameters));
    changed[Constants].visibility = 5;
    EXPECT_NE(HashesOf(changed).description, all.description);
    EXPECT_EQ(HashesOf(changed).signature, all.signature);
    changed[Constants] = Parameters[Constants];
    changed[Constants].use.extra = 4;
    EXPECT_NE(HashesOf(changed).description, all.description);
    EXPECT_NE(HashesOf(changed).signature, all.signature);

    changed.assign(1, Parameters[EmptyTable]);
    EXPECT_EQ(HashesOf(changed).signature, HashesOf({}).signature);
    EXPECT_NE(HashesOf(changed).description, 0u);
}

TEST_F(RootSignatureTest, KeepsTheArgumentThatTheCompilerAdds) {
    sim::Compiler().addsRootArgument = true;
    const sim::RootSignature signature(app->device, {1, Parameters});
    const auto& object = BRIVO::ObjectFromHandle<BRIVO::RootSignature>(signature.Handle());
    EXPECT_EQ(object.ArgumentOf(1).offset, 16u) << "after three constants";
    EXPECT_EQ(object.ArgumentBytes(), 32u);
}

// The description's hash is part of keys in the runtime's cache, so it must not change.
TEST_F(RootSignatureTest, HashesItsWordsInOrder) {
    const ddi::DescriptorRange ranges[] = {{0, 2, 3, 4, 8, 0}, {1, 5, 6, 7, 1, 2}};
    const RootParameter parameters[] = {
        {.type = RootParameter::Constants, .use = {9, 10, 3}, .visibility = 1},
        {.type = RootParameter::DescriptorTable, .table = {2, ranges}, .visibility = 2},
        {.type = RootParameter::ShaderResourceView, .use = {11, 12, 8}, .visibility = 3},
        {.type = 5, .use = {13, 14, 15}, .visibility = 4},
    };
    const ddi::StaticSampler sampler{0, 1, 2, 3, 0, 16, 4, 1, 0, 0, 17, 18, 5};
    const Hashes hashes = HashesOf(parameters, 19, {&sampler, 1});

    // clang-format off
    const u32 description[] = {1, 1,  9, 10, 3,
                               0, 2,  2,  0, 2, 3, 4, 8, 0,  1, 5, 6, 7, 1, 2,
                               3, 3,  11, 12, 8,
                               5, 4,
                               0, 1, 2, 3, 0, 16, 4, 1, 0, 0, 17, 18, 5};
    const u32 signature[] = {9, 10, 3,
                             0, 2, 3, 4, 0, 0,  1, 5, 6, 7, 0, 2,
                             11, 12, 0,
                             0, 1, 2, 3, 0, 16, 4, 1, 0, 0, 17, 18, 5,
                             19};
    // clang-format on
    EXPECT_EQ(hashes.description, CityHash64(description, sizeof description));
    EXPECT_EQ(hashes.signature, HashWords(signature, std::size(signature)));
}

}  // namespace
}  // namespace state_test
