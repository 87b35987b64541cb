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
    Hashes HashesOf(std::span<const RootParameter> parameters, u32 flags = 0) const {
        const ddi::RootSignatureDescription description{static_cast<u32>(parameters.size()),
                                                        parameters.data(), 0, nullptr, flags};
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

}  // namespace
}  // namespace state_test
