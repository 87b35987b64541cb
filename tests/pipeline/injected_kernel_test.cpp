#include <random>
#include <set>

#include "tests/failures.h"
#include "tests/pipeline/injection_test.h"
#include "tests/target_views.h"

namespace state_test {
namespace {

using BRIVO::KernelDescriptor;
using siblings::DataParameterToken;
using siblings::PatchToken;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char* Add = R"(
    __kernel void add(const __global uint* input, uint addend, __global uint* output) {
        output[get_global_id(0)] = input[get_global_id(0)] + addend;
    })";
constexpr const char* Sizes = "-DLWS_SIZE_X=2 -DGWS_SIZE_X=4";

class InjectedKernelTest : public InjectionTest {
  protected:
    Injection Source(Injection::Kind kind, const std::string& options = Sizes) {
        return {kind, BytesOfText(Add), options};
    }
    Injection Binary(sim::BinaryForm form) {
        return {Injection::OpenClBinary, compiler.Precompile(Add, Sizes, form), Sizes};
    }

    static void Bind(const Recorder& recorder, const Objects& objects, const sim::PipelineState& pipeline,
                     const sim::KernelBuffers& buffers) {
        recorder.SetPipeline(pipeline);
        recorder.SetSignature(objects.signature);
        buffers.heap.Bind(recorder.List());
    }

    // Runs three dispatches, each on the output of the one before. Checks the result, and returns the last.
    sim::Dispatch ExpectAdds(const Objects& objects, const sim::PipelineState& pipeline,
                             bool byRootViews = false) {
        if (pipeline.Result() != S_OK)
            throw std::runtime_error("There is no pipeline state: " + compiler.TakeErrors());
        sim::KernelBuffers buffers(app->device);
        const Recorder recorder(*app);
        Bind(recorder, objects, pipeline, buffers);
        const auto set = [&](u32 parameter, const sim::KernelBuffers::Buffer& buffer) {
            if (byRootViews)
                return recorder.SetView(slot::SetComputeRootUnorderedAccessView, parameter, buffer.address);
            recorder.SetTable(parameter, buffer.handle);
        };
        sim::KernelBuffers::Buffer last = buffers.Add({1, 2, 3, 4});
        for (const u32 addend : {10, 200, 3000}) {
            set(Input, last);
            set(Output, last = buffers.AddZeros(4));
            recorder.List().Call(slot::SetComputeRoot32BitConstant, Addend, addend, 0);
            recorder.Dispatch(2);
            sim::AwaitUnorderedAccess(recorder.List());
        }
        const sim::Dispatch dispatch = Run(recorder).at(2);
        EXPECT_THAT(last.Read(), ElementsAre(3211, 3212, 3213, 3214));
        return dispatch;
    }
};

TEST_F(InjectedKernelTest, EveryKindFindsItsArguments) {
    ProvideShaderCache(app->device);
    Objects objects(app->device);
    const struct {
        Injection injection;
        const char* firstOptions;
        u32 sizesOffset;  // of the local size in the constants
    } cases[] = {
        {Source(Injection::OpenClSource), "", 0},
        {Source(Injection::Kz), " -kz-codegen ", 0},
        {Source(Injection::CrossCompiledKz), " -kzc -I . -I .\\include\\kz ", 0},
        {Binary({}), " -clbin ", 0},
        {Binary({.takesAddresses = true}), " -clbin ", 0},
        {Binary({.takesAddresses = true, .argumentsComeFirst = true}), " -clbin ", 64},
    };
    for (const auto& [injection, firstOptions, sizesOffset] : cases) {
        SCOPED_TRACE(firstOptions + std::to_string(sizesOffset));
        const sim::PipelineState pipeline = objects.Inject(injection);
        const sim::Dispatch dispatch = ExpectAdds(objects, pipeline);
        EXPECT_THAT(compiler.last.options,
                    testing::AllOf(testing::StartsWith(firstOptions), testing::EndsWith(Sizes)));
        EXPECT_THAT((Load<std::array<u32, 3>>(dispatch.indirectData + sizesOffset)), ElementsAre(2, 1, 1));
    }
    EXPECT_THAT(runtime.shaderCache, IsEmpty());

    // The root signature is still laid out for the shaders that share it.
    const sim::PipelineState ordinary = objects.Create();
    const Recorder recorder(*app);
    recorder.SetPipeline(ordinary);
    recorder.SetSignature(objects.signature);
    recorder.List().Call(slot::SetComputeRoot32BitConstant, Addend, 55, 0);
    recorder.Dispatch();
    EXPECT_EQ(ConstantOf(Run(recorder).at(0), 16), 55u);
}

TEST_F(InjectedKernelTest, DirectAccessTakesAddresses) {
    constexpr RootParameter View{.type = RootParameter::UnorderedAccessView, .use = {0, 0, 0}};
    const RootParameter withViews[] = {WithTables[0], View, WithTables[Addend], View};
    Objects objects(app->device, withViews);
    ExpectAdds(objects, objects.Inject(Source(Injection::OpenClSource, "-DLWS_SIZE_X=2 -DDIRECT_ACCESS=1")),
               true);
    EXPECT_FALSE(compiler.last.takesViews);
}

TEST_F(InjectedKernelTest, IndirectDispatchesBringTheirOwnArguments) {
    using Argument = ddi::IndirectArgument;
    struct [[gnu::packed]] Record {
        u64 output;
        u32 addend, ofExtension = 77, groups[3] = {2, 1, 1};
    };
    constexpr RootParameter View{.type = RootParameter::UnorderedAccessView, .use = {0, 0, 0}};
    const RootParameter withViews[] = {WithTables[0], View, WithTables[Addend], View};
    Objects objects(app->device, withViews);
    const sim::CommandSignature signature(app->device, sizeof(Record),
                                          {{Argument::UnorderedAccessView, Output},
                                           {Argument::Constants, Addend, 0, 1},
                                           {Argument::Constants, 0, 0, 1},
                                           {Argument::Dispatch}},
                                          &objects.signature);
    const sim::PipelineState pipeline =
        objects.Inject(Source(Injection::OpenClSource, "-DLWS_SIZE_X=2 -DDIRECT_ACCESS=1"));

    sim::KernelBuffers buffers(app->device);
    const sim::KernelBuffers::Buffer outputs[] = {buffers.AddZeros(4), buffers.AddZeros(4),
                                                  buffers.AddZeros(4)};
    const Record records[] = {{outputs[0].address, 10}, {outputs[1].address, 200}};
    const sim::Resource arguments(app->device, sim::DescribeBuffer(sizeof records));
    runtime.kernel.Write(arguments.GpuAddress(), records, sizeof records);

    const Recorder recorder(*app);
    Bind(recorder, objects, pipeline, buffers);
    recorder.SetView(slot::SetComputeRootUnorderedAccessView, Input, buffers.Add({1, 2, 3, 4}).address);
    recorder.SetView(slot::SetComputeRootUnorderedAccessView, Output, outputs[2].address);
    recorder.List().Call(slot::SetComputeRoot32BitConstant, Addend, 3000, 0);
    recorder.List().Call(slot::ExecuteIndirect, signature.Handle(), 2, {arguments.Handle()}, {});
    recorder.Dispatch(2);
    for (const sim::Dispatch& dispatch : Run(recorder)) {
        if (dispatch.command->Get(BRIVO::CmdComputeWalker::IsPredicated) == 0) continue;  // the patch kernel
        EXPECT_EQ(ConstantOf(dispatch), 2u)
            << "the group size: the extension's argument does not overwrite it";
    }
    EXPECT_THAT(outputs[0].Read(), ElementsAre(11, 12, 13, 14));
    EXPECT_THAT(outputs[1].Read(), ElementsAre(201, 202, 203, 204));
    EXPECT_THAT(outputs[2].Read(), ElementsAre(3001, 3002, 3003, 3004));
}

TEST_F(InjectedKernelTest, AFailedCompileDoesNotAffectTheNext) {
    Objects objects(app->device);
    for (const auto kind : {Injection::OpenClSource, Injection::Kz, Injection::OpenClBinary}) {
        EXPECT_EQ(objects.Inject({kind, BytesOfText("nonsense")}).Result(), E_OUTOFMEMORY);
        EXPECT_NE(compiler.TakeErrors(), "");
    }
    EXPECT_EQ(objects.Inject(Source(Injection::OpenClSource, "-DLWS_SIZE_X=two")).Result(), E_INVALIDARG);
    ExpectAdds(objects, objects.Inject(Source(Injection::OpenClSource)));

    const RootParameter tooMany[] = {WithTables[0], WithTables[1], WithTables[2], WithTables[3],
                                     WithTables[2]};
    EXPECT_EQ(Objects(app->device, tooMany).Inject(Source(Injection::OpenClSource)).Result(), E_INVALIDARG);
}

TEST_F(InjectedKernelTest, TheOptionsGiveTheSizesThatTokensAskFor) {
    using Token = DataParameterToken;
    std::vector<Token> tokens;
    for (const auto parameter :
         {Token::GroupCount, Token::GlobalSize, Token::GroupCount, Token::EnqueuedLocalSize,
          Token::GlobalSize, Token::GroupCount, Token::GlobalSize, Token::GlobalSize})
        tokens.push_back(
            {{PatchToken::DataParameter, sizeof(Token)}, parameter, 0, 4 * static_cast<u32>(tokens.size())});
    compiler.onKernel = [&](siblings::KernelBinaryRecord& kernel, auto&) {
        kernel.patchTokens = {reinterpret_cast<const u8*>(tokens.data()),
                              static_cast<u32>(tokens.size() * sizeof(Token))};
    };
    Objects objects(app->device);
    const sim::PipelineState pipeline = objects.Inject(
        Source(Injection::OpenClSource, "-DLWS_SIZE_X=2 -DLWS_SIZE_Y=0 -DGWS_SIZE_X=14 -DGWS_SIZE_Y=5"));
    const sim::Dispatch dispatch = ExpectAdds(objects, pipeline);
    EXPECT_THAT((Load<std::array<u32, 8>>(dispatch.indirectData)), ElementsAre(7, 14, 5, 2, 5, 0, 1, 1));
}

TEST_F(InjectedKernelTest, TheDescriptionOfAKzKernelBecomesItsCommands) {
    compiler.onKzKernel = [](siblings::KzKernelDescription& kernel) {
        static const sim::KernelMark Idle[2]{};  // the GPU would refuse the real one with these commands
        kernel.kernel = {reinterpret_cast<const u8*>(Idle), sizeof Idle};
        kernel.flags = 1, kernel.usesBarrier = 1, kernel.lanes = 20;
        kernel.scratchBytes = 3000, kernel.localMemoryBytes = 4097;
    };
    Objects objects(app->device);
    const sim::PipelineState pipeline = objects.Inject(Source(Injection::Kz));
    const Recorder recorder(*app);
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(objects.signature);
    recorder.List().Call(slot::SetComputeRoot32BitConstant, Addend, ~0u, 0);
    const auto hasAddend = [&] {
        recorder.Dispatch();
        const sim::Dispatch dispatch = Run(recorder).at(0);
        bool found = false;
        for (u32 offset = 0; offset < 64; offset += sizeof(u32)) found |= ConstantOf(dispatch, offset) == ~0u;
        return found;
    };
    EXPECT_TRUE(hasAddend());
    app->allocator.Reset();  // the memory is reused without being cleared
    recorder.List().Reset(app->pool);
    recorder.SetPipeline(pipeline);
    EXPECT_FALSE(hasAddend()) << "without a root signature there are no arguments";
    const sim::Dispatch dispatch = runtime.kernel.gpu.dispatches.at(0);
    EXPECT_THAT(std::span(dispatch.descriptor).subspan(1),
                ElementsAre(0, 0x40000, 0, 0, 0x10000, 0x240002, 2));
    EXPECT_EQ((*dispatch.command)[4], 0x40000100u);
    EXPECT_THAT(dispatch.command->dwords.subspan(13), ElementsAre(0xFFFFFFFF, 0xF));
    EXPECT_EQ(dispatch.state->Find("CmdComputeFrontEnd")->Get(BRIVO::CmdComputeFrontEnd::ScratchOfThread),
              2u);
}

TEST_F(InjectedKernelTest, ATextureAmongBuffersTakesNoArgument) {
    compiler.onKzKernel = [](siblings::KzKernelDescription& kernel) {
        static const sim::KernelMark Idle[2]{};
        kernel.kernel = {reinterpret_cast<const u8*>(Idle), sizeof Idle};
    };
    const RootParameter parameters[] = {WithTables[0], WithTables[Input], WithTables[Input]};
    Objects objects(app->device, parameters);
    const sim::PipelineState pipeline = objects.Inject(Source(Injection::Kz));
    sim::KernelBuffers buffers(app->device);
    const sim::Resource texture(app->device, sim::DescribeTexture(ddi::Format::R32_UINT, 4, 4));
    buffers.heap.SetTextureToRead(9, texture, ddi::Format::R32_UINT);
    const auto buffer = buffers.AddZeros(1);
    const Recorder recorder(*app);
    Bind(recorder, objects, pipeline, buffers);
    recorder.SetTable(1, buffers.heap.GpuHandle(9));
    recorder.SetTable(2, buffer.handle);
    recorder.Dispatch();

    const sim::Dispatch dispatch = Run(recorder).at(0);
    EXPECT_EQ(dispatch.OfKernel(KernelDescriptor::SharedConstantsLength), 1u);
    EXPECT_EQ(ConstantOf(dispatch, 24), static_cast<u32>(buffer.handle));
    EXPECT_EQ(ConstantOf(dispatch, 64), 1u)
        << "the second thread's local ID, after one argument instead of two";
    const u64 states = dispatch.bases.surfaceState.address,
              table = states + 2 * dispatch.OfKernel(KernelDescriptor::BindingTable);
    EXPECT_EQ(Load<u32>(states + Load<u32>(table)) >> 29, 1u) << "the texture";
    EXPECT_EQ(Load<u64>(states + Load<u32>(table + 4) + 32), buffer.address);
}

TEST_F(InjectedKernelTest, DamagedTokenListsAreRefusedOrHarmless) {
    Objects objects(app->device);
    sim::KernelBuffers buffers(app->device);
    const Injection injection = Binary({});
    Bytes whole, damaged;
    compiler.onKernel = [&](siblings::KernelBinaryRecord& kernel, auto&) {
        whole.assign(kernel.patchTokens.data, kernel.patchTokens.data + kernel.patchTokens.count);
        kernel.patchTokens = {damaged.data(), static_cast<u32>(damaged.size())};
    };
    std::set<HRESULT> results;
    const Recorder recorder(*app);
    const auto tryOut = [&](Bytes tokens) {
        damaged = std::move(tokens);
        const sim::PipelineState pipeline = objects.Inject(injection);
        results.insert(pipeline.Result());
        if (pipeline.Result() != S_OK) return;
        Bind(recorder, objects, pipeline, buffers);
        recorder.Dispatch();
        recorder.List().Close();
        app->allocator.Reset();
        recorder.List().Reset(app->pool);
        ASSERT_THAT(recorder.List().TakeErrors(), IsEmpty());
    };
    tryOut({});
    for (std::size_t size = 0; size < whole.size(); ++size) tryOut({whole.data(), whole.data() + size});

    std::mt19937 random(2);
    const u32 awkward[] = {0,  1,  2,  4,  7,  8,   17,         19,         22,        28,
                           30, 43, 63, 64, 67, 200, 0x80000000, 0xFFFFFFFC, 0xFFFFFFFF};
    for (int round = 0; round < 2000; ++round) {
        Bytes tokens = whole;
        for (u32 changes = 1 + random() % 4; changes > 0; --changes)
            base::Store<u32>(tokens.data(), random() % (whole.size() / 4) * 4,
                             awkward[random() % std::size(awkward)]);
        tryOut(std::move(tokens));
    }
    EXPECT_EQ(results, (std::set{S_OK, E_INVALIDARG}));
}

TEST_F(InjectedKernelTest, EachInterfaceGetsItsOwnDescriptionOfTheGpu) {
    const struct {
        u32 platformCode;
        Injection::Kind kind;
        u32 openedFor, initializedFor;
    } cases[] = {
        {1277, Injection::OpenClSource, 1274, 1277},
        {1277, Injection::Kz, 1277, 1274},
        {0x7FFFFFFE, Injection::Kz, 1274, 1274},
    };
    for (const auto& [platformCode, kind, openedFor, initializedFor] : cases) {
        StartOn(sim::FrontEnd().With(sim::BlockWord::PlatformCode, platformCode));
        EXPECT_EQ(Objects(app->device).Inject(Source(kind)).Result(), S_OK);
        EXPECT_EQ(u32{compiler.last.openedFor.platformCode}, openedFor);
        EXPECT_EQ(u32{compiler.last.initializedFor.platformCode}, initializedFor);
    }
}

TEST_F(InjectedKernelTest, AnInterfaceIsOpenedOnceItAgreesAndClosedWithTheAdapter) {
    for (const auto kind : {Injection::OpenClSource, Injection::Kz}) {
        StartOn();
        compiler.initializations = compiler.closings = 0;
        for (const bool refuses : {true, false, false}) {
            compiler.refusesToInitialize = refuses;
            EXPECT_EQ(Objects(app->device).Inject(Source(kind)).Result(), refuses ? E_FAIL : S_OK);
        }
        EXPECT_EQ(compiler.initializations, 2u);
        EXPECT_EQ(compiler.closings, 0u);
        Stop();
        EXPECT_EQ(compiler.closings, 1u) << "the other one was never opened";
    }
}

TEST_F(InjectedKernelTest, FailuresLeaveNothingAlive) {
    const sim::FailureKind failures[] = {sim::FailingAllocations(), sim::FailingCallbacks(runtime),
                                         sim::FailingCalls("call of the compiler", compiler)};
    for (const auto kind : {Injection::OpenClSource, Injection::Kz}) {
        ASSERT_EQ(Objects(app->device).Inject(Source(kind)).Result(),
                  S_OK);  // does first what the process does only once
        for (const sim::FailureKind& failure : failures) {
            const auto create = [&](u64 n) {
                StartOn();
                Objects objects(app->device);
                objects.Ask(Source(kind));
                failure.begin(n);
                const sim::PipelineState pipeline = objects.Create();
                const bool hasFailed = failure.end();
                EXPECT_EQ(pipeline.Result() != S_OK, hasFailed);
                return hasFailed;
            };
            EXPECT_GT(sim::FailEachInTurn(failure, create), 0u);
        }
    }
}

}  // namespace
}  // namespace state_test
