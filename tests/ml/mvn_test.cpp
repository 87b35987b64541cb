#include <cmath>

#include "gpu/commands/streamer.h"
#include "sim/modules/kernel_compiler_control.h"
#include "tests/ml/operator_test.h"

namespace ml_test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A scale or bias without sizes is absent.
struct Normalization {
    Index size = {2, 3, 5, 7};
    Index scale = {}, bias = {};
    bool hasVariance = true;
    TensorDataType type = Float;
    u64 gap = 0;
    TensorFlags scaleFlags = {}, biasFlags = {};
};

MvnCreateDesc DescribeNormalization(const Normalization& mvn) {
    const auto optional = [&](const Index& size, TensorFlags flags) {
        return size == Index{} ? Absent() : Present(WithFlags(Packed(size, mvn.type, Nchw, mvn.gap), flags));
    };
    return {Packed(mvn.size, mvn.type, Nchw, mvn.gap),
            optional(mvn.scale, mvn.scaleFlags),
            optional(mvn.bias, mvn.biasFlags),
            Packed(mvn.size, mvn.type, Nchw, 2 * mvn.gap),
            {mvn.type, 0, mvn.hasVariance, 0.03125f, NoActivation}};
}

// A GPU whose groups may have `threads` work-items and `localBytes` of local memory.
sim::FrontEnd WithWorkGroups(u32 threads, u32 localBytes = 65536) {
    using enum sim::BlockWord;
    return sim::FrontEnd()
        .With(ThreadsOfRow, 1)
        .With(ThreadCount, threads)
        .With(PartCount, 8)
        .With(LocalMemorySize, localBytes);
}

class MvnTest : public OperatorTest {
  protected:
    MvnTest() { Restart(WithWorkGroups(256)); }

    // Compares the result for inputs around `middle` with the reference. Returns the only dispatch.
    sim::Dispatch ExpectRightNormalization(const MvnCreateDesc& mvn, double middle = 0) {
        Operation operation = Create(sim::guid::Mvn, mvn);
        if (operation.Result() != S_OK) throw std::runtime_error("The normalization is refused.");
        const TensorData input = operation.Input("Input", mvn.InputDesc),
                         output = operation.Output("Output", mvn.OutputDesc);
        const TensorData scale = operation.Input("Scale", mvn.ScaleDesc),
                         bias = operation.Input("Bias", mvn.BiasDesc);
        ForEachIndex(mvn.InputDesc, [&](const Index& index) { input.Set(index, middle + input(index)); });
        const std::vector<sim::Dispatch> dispatches = RunTwice(operation, {"Output"});

        Moments moments{};
        ExpectElements(output, [&](const Index& index) -> Expected {
            if (index[2] == 0 && index[3] == 0) moments = MomentsOfPlane(input, index);
            double value = input(index) - moments.mean;
            if (mvn.Attributes.NormalizeVariance != 0)
                value /= std::sqrt(moments.variance + mvn.Attributes.Epsilon);
            if (mvn.ScaleDesc.IsNull == 0) value *= Repeated(scale, index);
            if (mvn.BiasDesc.IsNull == 0) value += Repeated(bias, index);
            return {Activate(mvn.Attributes.Activation, value), 1e-5 + 1e-6 * middle};
        });
        EXPECT_EQ(dispatches.size(), 1u);
        return dispatches.at(0);
    }

  private:
    struct Moments {
        double mean, variance;
    };
    static Moments MomentsOfPlane(const TensorData& input, const Index& plane) {
        const u64 width = input.Shape().Size[3], count = input.Shape().Size[2] * width;
        const auto at = [&](u64 i) { return input(plane[0], plane[1], i / width, i % width); };
        Moments moments{};
        for (u64 i = 0; i < count; ++i) moments.mean += at(i) / static_cast<double>(count);
        for (u64 i = 0; i < count; ++i)
            moments.variance += std::pow(at(i) - moments.mean, 2) / static_cast<double>(count);
        return moments;
    }
    static double Repeated(const TensorData& data, Index index) {
        for (std::size_t i = 0; i < index.size(); ++i) index[i] %= data.Shape().Size[i];
        return data(index);
    }
};

TEST_F(MvnTest, NormalizesScalesAndShifts) {
    constexpr Index Whole = {2, 3, 5, 7}, PerChannel = {1, 3, 1, 1};
    constexpr auto Managed = TensorFlags::Managed;
    const std::pair<const char*, Normalization> cases[] = {
        {"plain", {}},
        {"the mean only", {.hasVariance = false}},
        {"planes of one element", {{2, 3, 1, 1}, {}, PerChannel}},
        {"planes that take the largest groups", {{1, 2, 64, 128}}},
        {"for each channel", {Whole, PerChannel, PerChannel}},
        {"for each element, and one for all", {.scale = Whole, .bias = {1, 1, 1, 1}, .gap = 1}},
        {"rows and columns, in halves", {Whole, {2, 1, 5, 1}, {1, 3, 1, 7}, true, Half}},
        {"a managed scale", {.scale = PerChannel, .bias = PerChannel, .scaleFlags = Managed}},
        {"both managed", {Whole, Whole, {1, 3, 5, 7}, false, Half, 1, Managed, Managed}},
    };
    for (const auto& [what, normalization] : cases) {
        SCOPED_TRACE(what);
        ExpectRightNormalization(DescribeNormalization(normalization));
    }
}

TEST_F(MvnTest, AppliesEachActivation) {
    for (const MetaCommandOptionalActivation& activation : AllActivations()) {
        SCOPED_TRACE(ActivationFunctionName(activation.Code()));
        MvnCreateDesc mvn = DescribeNormalization({});
        mvn.Attributes.Activation = activation;
        ExpectRightNormalization(mvn);
    }
}

TEST_F(MvnTest, KeepsItsPrecisionAroundALargeMean) {
    ExpectRightNormalization(DescribeNormalization({}), 3000);
}

// Each new division of the on-chip memory waits for all kernels before it.
TEST_F(MvnTest, SeveralInARowDivideTheOnChipMemoryOnce) {
    const MvnCreateDesc mvn = DescribeNormalization({});
    Operation operations[] = {Create(sim::guid::Mvn, mvn), Create(sim::guid::Mvn, mvn),
                              Create(sim::guid::Mvn, mvn)};
    const sim::CommandList list = NewList();
    views->BindTo(list);
    for (Operation& operation : operations) operation.Execute(list);
    Run(list);
    std::vector<u32> divisions;
    for (const sim::KeptCommand& command : CommandsNamed("CmdRegisterWrite")) {
        if (command->Get(&BRIVO::CmdRegisterWrite::offset) == BRIVO::Register::OnChipMemoryDivision)
            divisions.push_back(command->Get(&BRIVO::CmdRegisterWrite::value));
    }
    // The first comes from the start of the list, the last two from its end.
    EXPECT_THAT(divisions, ElementsAre(0x60000060, 0x60000121, 0x60000160, 0x60000060));
}

TEST_F(MvnTest, SizesItsGroupsByThePlaneAndTheGpu) {
    const struct {
        sim::FrontEnd gpu;
        Index size;
        const char* options;
    } cases[] = {
        {WithWorkGroups(256), {1, 2, 4, 4}, "-DITEMS_NUM=4 -DLEFTOVERS=0 -DLWS=4 "},
        {WithWorkGroups(256), {1, 2, 25, 40}, "-DITEMS_NUM=31 -DLEFTOVERS=8 -DLWS=32 "},
        {WithWorkGroups(31), {1, 2, 25, 40}, "-DITEMS_NUM=62 -DLEFTOVERS=8 -DLWS=16 "},
        {WithWorkGroups(256, 64), {1, 2, 25, 40}, "-DITEMS_NUM=125 -DLEFTOVERS=0 -DLWS=8 "},
        {sim::FrontEnd(), {1, 2, 4, 4}, "-DITEMS_NUM=16 -DLEFTOVERS=0 -DLWS=1 "},
    };
    for (const auto& [gpu, size, options] : cases) {
        Restart(gpu);
        EXPECT_THAT(ExpectRightNormalization(DescribeNormalization({size})).groups, ElementsAre(1, 2, 1));
        EXPECT_THAT(sim::KernelCompiler().last.options, HasSubstr(options));
    }
}

TEST_F(MvnTest, ConstantsFitTheOnChipMemoryBesideTheLocalMemoryOfWideGroups) {
    using enum sim::BlockWord;
    const struct {
        u32 platform, firstFeatures, secondFeatures, slices;
    } gpus[] = {{1270, 0, 0, 1}, {1270, 1u << 31, 0, 4}, {1270, 1u << 23, 0, 4}, {18, 0, 2, 1}};
    for (const auto& gpu : gpus) {
        SCOPED_TRACE(&gpu - gpus);
        Restart(WithWorkGroups(1024)
                    .With(PlatformCode, gpu.platform)
                    .With(FirstFeatures, gpu.firstFeatures)
                    .With(SecondFeatures, gpu.secondFeatures)
                    .With(SliceCount, gpu.slices));
        ExpectRightNormalization(DescribeNormalization({{1, 1, 256, 256}}));
    }
}

TEST_F(MvnTest, GivesItsKernelItsOptions) {
    MvnCreateDesc mvn = DescribeNormalization({.bias = {1, 3, 1, 1}, .type = Half});
    mvn.Attributes.Epsilon = 0.00001f;
    mvn.Attributes.Activation = Activated(ActivationFunction::Linear, -1.5f, 0.25f);
    ExpectRightNormalization(mvn);
    EXPECT_EQ(
        sim::KernelCompiler().last.options,
        "-DDATA_SET_SIZE=35 -DDATA_SETS_COUNT=6 -DITEMS_NUM=4 -DLEFTOVERS=3 -DLWS=8 -DNORMALIZE_VARIANCE=1"
        " -DEPSILON=1e-05 -DBIAS_USED=1 -DSCALE_USED=0 -DINPUT_SIZE_X=7 -DINPUT_SIZE_Y=5 "
        "-DINPUT_FEATURE_NUM=3"
        " -DINPUT_BATCH_NUM=2 -DINPUT_OFFSET=0 -DINPUT_X_PITCH=1 -DINPUT_Y_PITCH=7 -DINPUT_FEATURE_PITCH=35"
        " -DINPUT_BATCH_PITCH=105 -DOUTPUT_SIZE_X=7 -DOUTPUT_SIZE_Y=5 -DOUTPUT_FEATURE_NUM=3"
        " -DOUTPUT_BATCH_NUM=2 -DOUTPUT_OFFSET=0 -DOUTPUT_X_PITCH=1 -DOUTPUT_Y_PITCH=7"
        " -DOUTPUT_FEATURE_PITCH=35 -DOUTPUT_BATCH_PITCH=105 -DFP16_UNIT_USED=1 -DUNIT_TYPE=half"
        " -DACTIVATION_FUNCTION_LINEAR=1 -DNL_M=-1.5 -DNL_N=0.25 -DBIAS_SIZE_X=1 -DBIAS_SIZE_Y=1"
        " -DBIAS_FEATURE_NUM=3 -DBIAS_BATCH_NUM=1 -DBIAS_OFFSET=0 -DBIAS_X_PITCH=1 -DBIAS_Y_PITCH=1"
        " -DBIAS_FEATURE_PITCH=1 -DBIAS_BATCH_PITCH=0 -DBIAS_PER_ELEM=0");
}

TEST_F(MvnTest, ReportsItsSizesAndNeedsInputAndOutput) {
    MvnCreateDesc mvn = DescribeNormalization({.scale = {1, 3, 1, 1}, .bias = {1, 1, 5, 7}});
    mvn.ScaleDesc.Flags = mvn.BiasDesc.Flags = TensorFlags::Managed;
    Operation operation = Create(sim::guid::Mvn, mvn);
    EXPECT_THAT(SizesOf(operation, Stage::Initialization), ElementsAre(840, 12, 140, 192 + 64, 0));
    EXPECT_THAT(SizesOf(operation, Stage::Execution), ElementsAre(840, 12, 140, 840, 192 + 64, 0));
    for (const std::size_t resource : {0, 3})
        EXPECT_THAT(ErrorsWithout(operation, resource), ElementsAre(E_INVALIDARG));
}

TEST_F(MvnTest, RefusesWhatDoesNotFitTogether) {
    // clang-format off
    ExpectRefused(sim::guid::Mvn, DescribeMvn(), {
        {"an output of another size", [](auto& d) { d.OutputDesc = Packed({2, 3, 5, 4}); }},
        {"a scale for some channels", [](auto& d) { d.ScaleDesc = Present(Packed({1, 2, 1, 1})); }},
        {"a bias that is too wide", [](auto& d) { d.BiasDesc = Present(Packed({1, 3, 1, 6})); }},
        {"more elements than kernels can count", [](auto& d) { d.InputDesc = d.OutputDesc = Packed({2, 3, 1 << 15, 1 << 15}); }},
    });
    // clang-format on
}

TEST_F(MvnTest, RandomShapesAreOfferedAndRight) {
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        const Index size = {Between(1, 2), Between(1, 4), Between(1, 9), Between(1, 20)};
        const auto part = [&] {
            Index sizes = size;
            for (u64& each : sizes) each = RandomBool() ? each : 1;
            return Between(0, 3) != 0 ? sizes : Index{};
        };
        MvnCreateDesc mvn =
            DescribeNormalization({size, part(), part(), RandomBool(), RandomBool() ? Float : Half,
                                   Between(0, 2), TensorFlags{Between(0, 2)}, TensorFlags{Between(0, 2)}});
        mvn.Attributes.Activation = AllActivations()[Between(0, AllActivations().size() - 1)];
        EXPECT_TRUE(IsOffered(sim::guid::Mvn, mvn));
        ExpectRightNormalization(mvn);
    }
}

MvnCreateDesc MvnWithManagedBias() {
    MvnCreateDesc mvn = DescribeMvn();
    mvn.BiasDesc.Flags = TensorFlags::Managed;
    return mvn;
}

TEST_F(MvnTest, MutationsAreRefusedOrHarmless) {
    ExpectMutationsRefusedOrHarmless(sim::guid::Mvn, {BytesOf(MvnWithManagedBias())}, 150);
}

TEST_F(MvnTest, FailuresLeaveNothing) {
    ExpectFailuresLeaveNothing(sim::guid::Mvn, BytesOf(MvnWithManagedBias()));
}

}  // namespace
}  // namespace ml_test
