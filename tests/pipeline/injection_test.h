#pragma once

#include "sim/modules/kernel_compiler_control.h"
#include "tests/kernel_buffers.h"
#include "tests/pipeline/pipeline_test.h"
#include "tests/resources/request_buffer.h"

namespace state_test {

// What an application injects.
struct Injection {
    enum Kind : u32 { Container, CrossCompiledKz, Kz, OpenClSource, Unknown, OtherContainer, OpenClBinary };
    static constexpr u64 CodeOffsetField = 40, CodeSizeField = 48, KindField = 56, OptionsOffsetField = 64;

    Kind kind;
    Bytes code;
    std::string options = "";
    u32 function = BRIVO::ExtensionFunction::Shader2;
};

inline Bytes BytesOfText(const char* text) {
    return {text, text + std::strlen(text) + 1};
}

// A compute shader whose pipeline states run injected code instead.
class InjectionTest : public PipelineTest {
  protected:
    // The first root parameter belongs to the extension. The others are the kernel's arguments.
    enum KernelParameter : u32 { Input = 1, Addend, Output };
    static constexpr ddi::DescriptorRange Buffer{ddi::DescriptorRangeType::UnorderedAccess, 1, 0, 0, 0, 0};
    static constexpr RootParameter WithTables[] = {
        {.type = RootParameter::Constants, .use = {0, 0, 1}},
        {.type = RootParameter::DescriptorTable, .table = {1, &Buffer}},
        {.type = RootParameter::Constants, .use = {1, 0, 1}},
        {.type = RootParameter::DescriptorTable, .table = {1, &Buffer}},
    };

    struct Objects {
        explicit Objects(const sim::Device& ofDevice, std::span<const RootParameter> parameters = WithTables)
            : device(ofDevice), signature(device, {static_cast<u32>(parameters.size()), parameters.data()}) {}

        // Places the code at the end of the request's pages.
        void Write(const Injection& injection) {
            constexpr u64 Payload = 32, Options = 64, End = 4096;
            const u64 code = End - injection.code.size();
            request.Write<u64>(Injection::CodeOffsetField, code - Payload);
            request.Write<u64>(Injection::CodeSizeField, injection.code.size());
            request.Write<u32>(Injection::KindField, injection.kind);
            request.Write<u64>(Injection::OptionsOffsetField, injection.options.empty() ? 0 : Options);
            for (u64 i = 0; i <= injection.options.size(); ++i)
                request.Write(Payload + Options + i, injection.options[i]);
            for (u64 i = 0; i < injection.code.size(); ++i) request.Write(code + i, injection.code[i]);
        }
        void Ask(const Injection& injection) {
            Write(injection);
            EXPECT_EQ(request.Send(injection.function, "RESCEXTNFUNC", 80), S_OK);
        }
        sim::PipelineState Create() const { return {device, signature, shader}; }
        sim::PipelineState Inject(const Injection& injection) {
            Ask(injection);
            return Create();
        }

        const sim::Device& device;
        const sim::RootSignature signature;
        const sim::Shader shader{device, signature, {1}};
        BRIVO::RequestBuffer request{device};
    };

    // The hash of the tokens that the pipeline state's dispatches run.
    u64 CodeRunBy(const Objects& objects, const sim::PipelineState& pipeline) {
        const Recorder recorder(*app);
        recorder.SetPipeline(pipeline);
        recorder.SetSignature(objects.signature);
        recorder.Dispatch();
        return KernelOf(Run(recorder).at(0)).code;
    }

    sim::KernelCompilerControl& compiler = sim::KernelCompiler();
};

}  // namespace state_test
