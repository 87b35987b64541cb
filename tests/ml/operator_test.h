#pragma once

#include <random>

#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"

namespace ml_test {

// Checks that the tests of all operators share.
class OperatorTest : public MlTest {
  protected:
    // Whether the capability query has a record for the description in these layouts, all NCHW by default.
    template <class Description, std::size_t Count = std::tuple_size_v<decltype(Description().Tensors())>>
    bool IsOffered(const ddi::Guid& id, const Description& description, LayoutCandidate<Count> layouts = {}) {
        constexpr u32 MetaCommandCaps = 1068;
        const struct {
            MetaCommandLayoutQuery<Count> candidates;
            decltype(ForQuery(description)) operation;
        } input{{{layouts}, 1}, ForQuery(description)};
        MetaCommandLayoutQueryResult<Count> output;
        ddi::MetaCommandQueryData data{id, &input, sizeof input, &output, sizeof output};
        const ddi::GetCapsArguments arguments{MetaCommandCaps, nullptr, &data, sizeof data};
        EXPECT_EQ(app->adapter.Call(&ddi::AdapterTable::GetCaps, &arguments), S_OK);
        return output.RecordCount != 0;
    }

    // Expects that neither the query nor creation accepts the description after any of these changes.
    template <class Description>
    void ExpectRefused(const ddi::Guid& id, const Description& valid,
                       std::initializer_list<std::pair<const char*, void (*)(Description&)>> changes) {
        for (const auto& [what, change] : changes) {
            Description description = valid;
            change(description);
            EXPECT_EQ(Create(id, description).Result(), DXGI_ERROR_UNSUPPORTED) << what;
            EXPECT_FALSE(IsOffered(id, description)) << what;
        }
    }

    // Initializes and executes the operation, and expects that a second execution leaves the same bytes in
    // the outputs. Returns the dispatches of the second one.
    std::vector<sim::Dispatch> RunTwice(Operation& operation, std::initializer_list<const char*> outputs) {
        const auto contents = [&] {
            std::vector<u8> bytes;
            for (const char* output : outputs)
                std::ranges::copy(operation.Bytes(output), back_inserter(bytes));
            return bytes;
        };
        InitializeAndExecute(operation);
        const std::vector<u8> first = contents();
        const std::vector<sim::Dispatch> dispatches = Execute(operation);
        EXPECT_TRUE(contents() == first) << "the second execution gives other results";
        return dispatches;
    }

    static std::vector<u64> SizesOf(const Operation& operation, Stage stage) {
        std::vector<u64> sizes;
        for (u64 size;
             (size = operation.Command().RequiredSize(stage, sizes.size())) != sim::MetaCommand::NoAnswer;)
            sizes.push_back(size);
        return sizes;
    }

    u64 Between(u64 least, u64 most) { return least + random_() % (most - least + 1); }
    bool RandomBool() { return Between(0, 1) != 0; }

  private:
    std::mt19937 random_{1};
};

}  // namespace ml_test
