#include <thread>

#include "pipeline/compute_pipeline_state.h"
#include "platform/control.h"
#include "platform/path.h"
#include "sim/modules/disassembler_control.h"
#include "tests/failures.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

class ShaderCommentTest : public PipelineTest {
  protected:
    ~ShaderCommentTest() override { EXPECT_EQ(module->contexts, 0); }

    HRESULT Retrieve(const sim::PipelineState& pipeline, char16_t* buffer, std::size_t& size) {
        return app->device.Call(slot::RetrieveShaderComment, pipeline.Handle(), buffer, &size);
    }
    std::u16string CommentOf(const sim::PipelineState& pipeline) {
        std::size_t size = 0;
        EXPECT_EQ(Retrieve(pipeline, nullptr, size), DXGI_ERROR_MORE_DATA);
        std::vector<char16_t> text(size / 2, u'?');
        EXPECT_EQ(Retrieve(pipeline, text.data(), size), S_OK);
        EXPECT_EQ(text.at(text.size() - 1), 0);
        return {text.begin(), text.end() - 1};
    }

    template <class Record>
    static std::u16string Element(std::u16string stage, u32 kind, u64 code, u32 width, const Record& program,
                                  u32 kernel = 0) {
        char listing[128];
        std::snprintf(listing, sizeof listing, "kind %u, code %016lX, width %u", kind, code, width);
        return Element(stage, platform::Wide(listing) + u" \u2192 " +
                                  platform::Wide(std::to_string(program.kernels[kernel].count)) +
                                  u" bytes\n");
    }
    static std::u16string Element(std::u16string stage, std::u16string listing) {
        return u"<shader ilsource=\"DXBC\" stage=\"" + stage +
               u"\">\n<comment>\n<![CDATA[// This is a driver generated header comment and consequently has "
               u"no "
               u"source opcode information\n" +
               listing + u"]]>\n</comment>\n</shader>\n";
    }

    const sim::Disassembler module;
};

TEST_F(ShaderCommentTest, ListsEachStageInOrder) {
    const sim::RootSignature signature(app->device, Signature);
    const GraphicsDescription all = AllStages();
    const sim::GraphicsPipeline pipeline(app->device, signature, all);
    const BRIVO::GraphicsProgramState& programs = DriverObject(pipeline).programs;
    EXPECT_EQ(
        CommentOf(pipeline),
        u"<comments>\n" + Element(u"VS", 1, sim::CodeHashOf(*all.vertex), 8, programs.vertex->Compiled()) +
            Element(u"HS", 3, sim::CodeHashOf(*all.hull), 8, programs.hull->Compiled()) +
            Element(u"DS", 4, sim::CodeHashOf(*all.domain), 8, programs.domain->Compiled()) +
            Element(u"GS", 2, sim::CodeHashOf(*all.geometry), 8, programs.geometry->Compiled()) +
            Element(u"PS", 0, sim::CodeHashOf(*all.pixel), 8, programs.pixel->Compiled()) + u"</comments>\n");

    const sim::GraphicsPipeline depthOnly(app->device, signature, {.pixel = std::nullopt});
    EXPECT_EQ(CommentOf(depthOnly), u"<comments>\n" +
                                        Element(u"VS", 1, sim::CodeHashOf(*all.vertex), 8,
                                                DriverObject(depthOnly).programs.vertex->Compiled()) +
                                        Element(u"PS", u"") + u"</comments>\n");

    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState compute(app->device, signature, shader);
    const auto& program =
        BRIVO::ObjectFromHandle<BRIVO::ComputePipelineState>(compute.Handle()).compiled.program;
    EXPECT_EQ(CommentOf(compute),
              u"<comments>\n" + Element(u"CS", 5, shader.CodeHash(), 0, program.record) + u"</comments>\n");
}

TEST_F(ShaderCommentTest, HasTheWidestPixelKernel) {
    const sim::RootSignature signature(app->device, Signature);
    for (u32 widths = 8; widths <= 8 + 16 + 32; widths += 8) {
        const sim::GraphicsPipeline pipeline(app->device, signature,
                                             {.vertex = std::nullopt, .pixel = {{.widths = widths}}});
        EXPECT_THAT(platform::Narrow(CommentOf(pipeline)),
                    testing::HasSubstr("width " + std::to_string(std::bit_floor(widths)) + " "));
    }
}

TEST_F(ShaderCommentTest, ABufferThatIsTooSmallIsClearedAndGetsTheSize) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature);
    const std::size_t length = CommentOf(pipeline).size();
    std::u16string buffer(length + 1, u'?');
    std::size_t size = 2 * length;
    EXPECT_EQ(Retrieve(pipeline, buffer.data(), size), DXGI_ERROR_MORE_DATA);
    EXPECT_EQ(size, 2 * length + 2);
    EXPECT_EQ(buffer, std::u16string(length, 0) + u'?');
}

TEST_F(ShaderCommentTest, TheModuleIsToldOfTheGpu) {
    const struct {
        u32 family, platform, code;
    } cases[] = {{9, 0x33, 0x70000}, {11, 0x11, 0x80001}, {12, 0x14, 0x90005}, {12, 0x17, 0x90001},
                 {12, 0x15, 0},      {13, 0x12, 0},       {0xC07, 1, 0xC0047}};
    for (const auto& row : cases) {
        sim::FrontEnd frontEnd;
        frontEnd.Block().platform.productFamily = row.family;
        frontEnd.Block().platform.platformCode = row.platform;
        StartOn(frontEnd);
        const sim::RootSignature signature(app->device, Signature);
        CommentOf(sim::GraphicsPipeline(app->device, signature));
        EXPECT_EQ(module->platform, row.code) << "case " << &row - cases;
    }
}

TEST_F(ShaderCommentTest, AFailureHandsOutNothingAndTheNextCallWorks) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature);
    std::u16string buffer(4096, u'?');
    std::size_t size = 2 * buffer.size();
    constexpr int ModuleCalls = 4;  // the context, two stages, the release
    for (int failing = 1; failing <= ModuleCalls; ++failing) {
        module->calls = 0;
        module->failingCall = failing;
        EXPECT_EQ(Retrieve(pipeline, buffer.data(), size), E_FAIL);
        EXPECT_EQ(module->contexts, 0) << "call " << failing;
    }
    module->failingCall = 0;
    EXPECT_EQ(buffer, std::u16string(4096, u'?'));
    HRESULT result = E_OUTOFMEMORY;
    const sim::FailureKind kind = sim::FailingAllocations();
    sim::FailEachInTurn(kind, [&](u64 n) {
        kind.begin(n);
        result = Retrieve(pipeline, buffer.data(), size);
        return kind.end();
    });
    EXPECT_EQ(result, S_OK);
    EXPECT_EQ(app->device.Call(slot::RetrieveShaderComment, nullptr, nullptr, &size), E_INVALIDARG);
}

using MissingDisassemblerTest = PipelineTest;

TEST_F(MissingDisassemblerTest, IsLookedForAgain) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature);
    std::size_t size = 0;
    platform::control::SetModuleFolders({});
    EXPECT_EQ(app->device.Call(slot::RetrieveShaderComment, pipeline.Handle(), nullptr, &size), E_FAIL);
    platform::control::SetModuleFolders({sim::Machine::ModuleFolder()});
    EXPECT_EQ(app->device.Call(slot::RetrieveShaderComment, pipeline.Handle(), nullptr, &size),
              DXGI_ERROR_MORE_DATA);
}

using ShaderCommentThreadsTest = ShaderCommentTest;

TEST_F(ShaderCommentThreadsTest, EachHasItsOwnContext) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature, AllStages());
    std::vector<std::u16string> comments(4);
    {
        std::vector<std::jthread> threads;
        for (auto& comment : comments) threads.emplace_back([&] { comment = CommentOf(pipeline); });
    }
    EXPECT_THAT(comments, testing::Each(CommentOf(pipeline)));
}

}  // namespace
}  // namespace state_test
