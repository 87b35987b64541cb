#include <map>

#include "gpu/commands/streamer.h"
#include "ml/lstm/kernel_options.h"
#include "sim/modules/kernel_compiler_control.h"
#include "tests/ml/operator_test.h"

namespace ml_test {
namespace {

using testing::ElementsAre;

// `tensors` has a letter for each optional tensor that is present: B for the two biases or b for their sums,
// h and c for the initial states, Y for the sequence, H and C for the last states.
struct Network {
    LstmDirection direction = LstmDirection::Forward;
    std::string tensors = "Y";
    u64 steps = 3, batch = 2, inputs = 5, cells = 3;
    bool hasGaps = false;  // of another size in each tensor
};

LstmCreateDesc DescribeNetwork(const Network& network) {
    const auto& [direction, tensors, steps, batch, inputs, cells, hasGaps] = network;
    const u64 directions = direction == LstmDirection::Bidirectional ? 2 : 1, gates = 4 * cells;
    u64 gap = 0;
    const auto tensor = [&](const Index& size) { return Packed(size, Float, Nchw, gap += network.hasGaps); };
    const auto optional = [&](char letter, const Index& size) {
        return network.tensors.find(letter) != std::string::npos ? Present(tensor(size)) : Absent();
    };
    const Index state = {1, directions, batch, cells};
    LstmCreateDesc lstm = DescribeLstm();
    lstm.InputDesc = tensor({1, steps, batch, inputs});
    lstm.WeightDesc = tensor({1, directions, gates, inputs});
    lstm.RecurrenceDesc = tensor({1, directions, gates, cells});
    lstm.BiasDesc = optional('B', {1, 1, directions, 2 * gates});
    if (lstm.BiasDesc.IsNull != 0) lstm.BiasDesc = optional('b', {1, 1, directions, gates});
    lstm.HiddenInitDesc = optional('h', state);
    lstm.CellMemInitDesc = optional('c', state);
    lstm.SingleOutputDesc = optional('H', state);
    lstm.SequenceOutputDesc = optional('Y', {steps, directions, batch, cells});
    lstm.CellSingleOutputDesc = optional('C', state);
    lstm.Attributes.Direction = direction;
    lstm.Attributes.Activation[3] = Activated(ActivationFunction::HardSigmoid, 0.25f, 0.625f);
    lstm.Attributes.Activation[4] = Activated(ActivationFunction::Softsign);
    return lstm;
}

// The expected states after each element of the sequence, by the indices of the sequence output.
struct LstmReference {
    LstmReference(const LstmCreateDesc& description, Operation& operation)
        : lstm(description),
          input(operation.Input("Input", lstm.InputDesc)),
          weight(operation.Input("Weight", lstm.WeightDesc)),
          recurrence(operation.Input("Recurrence", lstm.RecurrenceDesc)),
          bias(operation.Input("Bias", lstm.BiasDesc)),
          hiddenInit(operation.Input("HiddenInit", lstm.HiddenInitDesc)),
          cellInit(operation.Input("CellMemInit", lstm.CellMemInitDesc)) {
        for (u64 direction = 0; direction < lstm.WeightDesc.Size[1]; ++direction) {
            for (u64 row = 0; row < lstm.InputDesc.Size[2]; ++row) Follow(direction, row);
        }
    }

    u64 ElementAt(u64 step, u64 direction) const {
        return direction == 1 || lstm.Attributes.Direction == LstmDirection::Backward ? steps - 1 - step
                                                                                      : step;
    }

    void Follow(u64 direction, u64 row) {
        const auto activate = [&](u64 which, double x) {
            return Activate({lstm.Attributes.Activation[3 * direction + which], 0}, x);
        };
        std::vector<double> h(cells), c(cells);
        for (u64 i = 0; i < cells; ++i) {
            if (lstm.HiddenInitDesc.IsNull == 0) h[i] = hiddenInit(0, direction, row, i);
            if (lstm.CellMemInitDesc.IsNull == 0) c[i] = cellInit(0, direction, row, i);
        }
        for (u64 step = 0; step < steps; ++step) {
            const u64 t = ElementAt(step, direction);
            const std::vector<double> sums = GateSums(t, direction, row, h);
            for (u64 i = 0; i < cells; ++i) {
                const double in = activate(0, sums[i]), out = activate(0, sums[cells + i]);
                const double keep =
                    lstm.Attributes.CoupleInputForget ? 1 - in : activate(0, sums[2 * cells + i]);
                cell[{t, direction, row, i}] = c[i] = keep * c[i] + in * activate(1, sums[3 * cells + i]);
                hidden[{t, direction, row, i}] = h[i] = out * activate(2, c[i]);
            }
        }
    }

    std::vector<double> GateSums(u64 t, u64 direction, u64 row, const std::vector<double>& h) const {
        std::vector<double> sums(4 * cells);
        for (u64 i = 0; i < lstm.BiasDesc.Size[3]; ++i) sums[i % sums.size()] += bias(0, 0, direction, i);
        for (u64 gate = 0; gate < sums.size(); ++gate) {
            double& sum = sums[gate];
            for (u64 i = 0; i < lstm.InputDesc.Size[3]; ++i)
                sum += weight(0, direction, gate, i) * input(0, t, row, i);
            for (u64 i = 0; i < cells; ++i) sum += recurrence(0, direction, gate, i) * h[i];
            const double clip = lstm.Attributes.ClipThreshold;
            if (lstm.Attributes.UseClipThreshold) sum = std::clamp(sum, -clip, clip);
        }
        return sums;
    }

    const LstmCreateDesc& lstm;
    const u64 steps = lstm.InputDesc.Size[1], cells = lstm.RecurrenceDesc.Size[3];
    const TensorData input, weight, recurrence, bias, hiddenInit, cellInit;
    std::map<Index, double> hidden, cell;
};

class LstmTest : public OperatorTest {
  protected:
    std::vector<sim::Dispatch> ExpectRightLstm(const LstmCreateDesc& lstm) {
        Operation operation = Create(sim::guid::Lstm, lstm);
        if (operation.Result() != S_OK) throw std::runtime_error("The LSTM is refused.");
        const LstmReference reference(lstm, operation);
        const TensorData sequence = operation.Output("SequenceOutput", lstm.SequenceOutputDesc),
                         single = operation.Output("SingleOutput", lstm.SingleOutputDesc),
                         cell = operation.Output("CellSingleOutput", lstm.CellSingleOutputDesc);
        const auto dispatches = RunTwice(operation, {"SequenceOutput", "SingleOutput", "CellSingleOutput"});

        const auto near = [](double value) { return Expected{value, 2e-5 * (1 + std::abs(value))}; };
        const auto last = [&](Index index) {
            index[0] = reference.ElementAt(reference.steps - 1, index[1]);
            return index;
        };
        ExpectElements(sequence, [&](const Index& index) { return near(reference.hidden.at(index)); });
        ExpectElements(single, [&](const Index& index) { return near(reference.hidden.at(last(index))); });
        ExpectElements(cell, [&](const Index& index) { return near(reference.cell.at(last(index))); });
        return dispatches;
    }
};

TEST_F(LstmTest, FollowsItsSequenceInEachDirection) {
    using enum LstmDirection;
    const Network cases[] = {
        {Forward, "Y"},
        {Forward, "BhH"},
        {Backward, "bcYH"},
        {Backward, "hHC"},
        {Bidirectional, "H"},
        {Bidirectional, "BhcY", 1},
        {.direction = Bidirectional, .tensors = "BhcYHC", .cells = 9, .hasGaps = true},
    };
    for (const Network& network : cases) {
        SCOPED_TRACE(network.tensors);
        ExpectRightLstm(DescribeNetwork(network));
    }
}

TEST_F(LstmTest, ClipsAndCouplesItsGates) {
    LstmCreateDesc lstm = DescribeNetwork({});
    lstm.Attributes.ClipThreshold = 0.5f;
    lstm.Attributes.CoupleInputForget = 1;
    ExpectRightLstm(lstm);
    lstm.Attributes.UseClipThreshold = 1;
    lstm.Attributes.CoupleInputForget = 0;
    ExpectRightLstm(lstm);
}

TEST_F(LstmTest, TakesFromTheShaderCacheOnlyTheKernelsThatAreEqual) {
    const auto compilesOf = [&](const LstmCreateDesc& lstm) {
        const unsigned before = sim::KernelCompiler().compiles;
        ExpectRightLstm(lstm);
        return sim::KernelCompiler().compiles - before;
    };
    sim::ProvideShaderCache(app->device);
    const LstmCreateDesc twoWays = DescribeNetwork({LstmDirection::Bidirectional, "H"});
    EXPECT_EQ(compilesOf(twoWays), 6u);
    EXPECT_EQ(compilesOf(twoWays), 0u);
    EXPECT_EQ(compilesOf(DescribeNetwork({LstmDirection::Bidirectional, "BH"})), 2u)
        << "only the sums take a bias";
}

TEST_F(LstmTest, AppliesEachActivation) {
    LstmCreateDesc lstm = DescribeNetwork({LstmDirection::Forward, "hcY", 1});
    const std::span all = AllActivations();
    for (std::size_t next = 0; next < all.size();) {
        SCOPED_TRACE(next);
        for (std::size_t i = 0; i < LstmActivationsOfDirection; ++i)
            lstm.Attributes.Activation[i] = all[next++ % all.size()];
        ExpectRightLstm(lstm);
    }
}

TEST_F(LstmTest, EachDispatchWaitsForTheOneBefore) {
    const auto dispatches = ExpectRightLstm(DescribeNetwork({LstmDirection::Bidirectional, "H"}));
    ASSERT_EQ(dispatches.size(), 12u);
    EXPECT_THAT(dispatches[0].groups, ElementsAre(2, 2, 1));
    EXPECT_THAT(dispatches[1].groups, ElementsAre(1, 2, 1));
    std::string order;
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdPipeFlush" && ((*command)[1] & CmdPipeFlush::DataFlush) != 0) order += 'F';
        if (command->Name() == "CmdComputeWalker") order += 'W';
    }
    EXPECT_THAT(order, testing::MatchesRegex("F*W(FW){11}F*"));
}

TEST(LstmOptions, TellTheKernelsOfALaterStepWhereTheStatesAre) {
    LstmCreateDesc lstm = DescribeNetwork({LstmDirection::Bidirectional, "Y", 7, 4, 5, 32});
    lstm.Attributes.UseClipThreshold = 1;
    lstm.Attributes.ClipThreshold = 5;
    const auto block = [](const std::string& name, const std::array<int, 9>& values) {
        const char* const suffixes[] = {"SIZE_X",  "SIZE_Y",        "FEATURE_NUM", "BATCH_NUM", "X_PITCH",
                                        "Y_PITCH", "FEATURE_PITCH", "BATCH_PITCH", "OFFSET"};
        std::string text;
        for (std::size_t i = 0; i < values.size(); ++i)
            text += " -D" + name + "_" + suffixes[i] + "=" + std::to_string(values[i]);
        return text;
    };
    const std::string head = " -DLWG_WIDTH=8 -DLWG_HEIGHT=1 -DLWG_DEPTH=1 -DUNIT_TYPE=float";
    const std::string tail =
        " -DOUTPUT_LAYOUT_BFYX=1 -DOUTPUT_LAYOUT_BYXF=0 -DOUTPUT_LAYOUT_YXFB=0 -DUNIT_TYPE=float "
        "-DINPUT0_TYPE=float";
    const std::array sums = {128, 1, 2, 4, 1, 128, 128, 256, 0}, cells = {32, 2, 1, 4, 1, 32, 64, 64, 1024};

    EXPECT_EQ(FormatLstmGemmKernelOptions(lstm, LstmStep::Later),
              head + block("INPUT0", {5, 1, 1, 4, 1, 140, 20, 5, 0}) +
                  block("WEIGHTS", {5, 128, 2, 1, 1, 5, 640, 1280, 0}) +
                  block("RECURRENT", {32, 128, 2, 1, 1, 32, 4096, 8192, 0}) + block("OUTPUT", sums) +
                  " -DBIAS_TERM=0 -DHIDDEN_TERM=1" + block("HIDDEN", {32, 2, 1, 4, 1, 128, 256, 32, 0}) +
                  " -DSIZE=5" + tail +
                  " -DWEIGHTS_TYPE=float -DRECURRENT_TYPE=float -DBIAS_TYPE=float -DOUTPUT_TYPE=float"
                  " -DHIDDEN_TYPE=float");
    EXPECT_EQ(
        FormatLstmEltKernelOptions(lstm, LstmStep::Later, 1),
        head +
            " -DACTIVATION_1_ACTIVATION_FUNCTION_HARD_SIGMOID -DACTIVATION1_ALPHA=0.25 "
            "-DACTIVATION1_BETA=0.625"
            " -DACTIVATION_2_ACTIVATION_FUNCTION_SOFTSIGN -DACTIVATION2_ALPHA=0 -DACTIVATION2_BETA=0"
            " -DACTIVATION_3_ACTIVATION_FUNCTION_HYPERBOLIC_TAN -DACTIVATION3_ALPHA=0 -DACTIVATION3_BETA=0" +
            block("INPUT0", sums) +
            " -DGEMM_OFFSET_I=0 -DGEMM_OFFSET_F=64 -DGEMM_OFFSET_Z=96 -DGEMM_OFFSET_O=32" +
            block("OUTPUT", {32, 2, 7, 4, 1, 128, 256, 32, 0}) + block("OUTPUT_CELL", cells) +
            " -DOUTPUT_SEQUENCE_ENABLED=1 -DOUTPUT_SINGLE_ENABLED=0 -DCELL_TERM=1 -DINPUT_FORGET=0"
            " -DUSE_CLIP_THRESHOLD=1" +
            block("CELL", cells) + " -DPOS_CLIP_THRESHOLD=5 -DNEG_CLIP_THRESHOLD=-5" + tail +
            " -DOUTPUT_TYPE=float");
}

TEST_F(LstmTest, ReportsItsSizesAndNeedsItsInputs) {
    Operation operation = Create(sim::guid::Lstm, DescribeNetwork({LstmDirection::Forward, "BhH"}));
    EXPECT_THAT(SizesOf(operation, Stage::Initialization), ElementsAre(120, 240, 144, 96, 24, 0, 0, 0, 0, 0));
    EXPECT_THAT(SizesOf(operation, Stage::Execution),
                ElementsAre(120, 240, 144, 96, 24, 0, 0, 0, 24, 0, 0, 120, 96 + 24));
    EXPECT_EQ(
        Create(sim::guid::Lstm, DescribeNetwork({LstmDirection::Backward, "hHC"})).RequiredSize("Temporary"),
        96u);
    for (const std::size_t resource : {0, 1, 2, 3, 4})
        EXPECT_THAT(ErrorsWithout(operation, resource), ElementsAre(E_INVALIDARG));
}

TEST_F(LstmTest, RefusesWhatDoesNotFitTogether) {
    // clang-format off
    ExpectRefused(sim::guid::Lstm, DescribeNetwork({LstmDirection::Bidirectional, "BhcYHC"}), {
        {"no steps", [](auto& d) { d.InputDesc.Size[1] = d.SequenceOutputDesc.Size[0] = 0; }},
        {"weights for fewer inputs", [](auto& d) { d.WeightDesc.Size[3] = 4; }},
        {"a recurrence for one direction", [](auto& d) { d.RecurrenceDesc.Size[1] = 1; }},
        {"a short bias", [](auto& d) { d.BiasDesc.Size[3] = 18; }},
        {"one initial state for the batch", [](auto& d) { d.HiddenInitDesc.Size[2] = 1; }},
        {"a short sequence", [](auto& d) { d.SequenceOutputDesc.Size[0] = 2; }},
        {"too few cells", [](auto& d) { d.CellSingleOutputDesc.Size[3] = 2; }},
        {"a softmax", [](auto& d) { d.Attributes.Activation[5] = Activated(ActivationFunction::Softmax); }},
        {"more sums than kernels can count", [](auto& d) { d = DescribeNetwork({{}, "H", 1, 1 << 29, 1, 1}); }},
    });
    // clang-format on
}

TEST_F(LstmTest, RandomShapesAreOfferedAndRight) {
    for (int i = 0; i < 6 && !HasFailure(); ++i) {
        Network network{LstmDirection{Between(0, 2)},
                        RandomBool() ? "Y" : "H",
                        Between(1, 4),
                        Between(1, 3),
                        Between(1, 6),
                        Between(1, 10),
                        RandomBool()};
        for (const char letter : std::string_view("BbhcYHC")) {
            if (RandomBool()) network.tensors += letter;
        }
        SCOPED_TRACE(std::to_string(i) + " " + network.tensors);
        const LstmCreateDesc lstm = DescribeNetwork(network);
        EXPECT_TRUE(IsOffered(sim::guid::Lstm, lstm));
        ExpectRightLstm(lstm);
    }
}

TEST_F(LstmTest, MutationsAreRefusedOrHarmless) {
    ExpectMutationsRefusedOrHarmless(sim::guid::Lstm,
                                     {BytesOf(DescribeNetwork({LstmDirection::Backward, "BhcYHC"}))}, 150);
}

TEST_F(LstmTest, FailuresLeaveNothing) {
    ExpectFailuresLeaveNothing(sim::guid::Lstm, BytesOf(DescribeNetwork({})));
}

}  // namespace
}  // namespace ml_test
