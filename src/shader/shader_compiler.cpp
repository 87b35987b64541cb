#include "shader/shader_compiler.h"

#include "shader/compile_platform.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

siblings::OpenCompiler12Entry* FindModuleEntry(const ddi::FrontEndAdapterBlock& block) {
    platform::Module module = siblings::LoadDriverStoreLibrary(block, "zsb64.dll");
    auto* entry = module.Entry<siblings::OpenCompiler12Entry>("OpenCompiler12");
    module.KeepLoaded();
    if (entry == nullptr) throw Exception(E_FAIL);
    return entry;
}

}  // namespace

ShaderCompiler::ShaderCompiler(const ddi::FrontEndAdapterBlock& block, u32 profileFlags, bool isInstrumented,
                               const void* adapter)
    : object_{.status = &status_, .adapter = adapter} {
    const siblings::CompilerOpenArgs openArgs{siblings::CompilerOpenArgs::Version,
                                              PlatformToCompileFor(block.platform), &object_.entries};
    CallOutside([&] { FindModuleEntry(block)(&openArgs); });
    InitPlatform(block, profileFlags, isInstrumented);
}

void ShaderCompiler::InitPlatform(const ddi::FrontEndAdapterBlock& block, u32 profileFlags,
                                  bool isInstrumented) {
    const siblings::PlatformRecord platform = PlatformToCompileFor(block.platform);
    const siblings::CompilerPlatformArgs platformArgs = PlatformArgsOf(block, profileFlags);
    const siblings::CompilerInitOptions options{0, isInstrumented};
    if (!CallCompilerEntry<&ShaderCompilerEntryTable::Initialize>(&platform, &platformArgs, &options,
                                                                  &object_))
        throw Exception(E_FAIL);
}

ShaderCompiler::~ShaderCompiler() {
    // A failure cannot be reported any more.
    static_cast<void>(Guard([this] { CallCompilerEntry<&ShaderCompilerEntryTable::Close>(&object_); }));
}

}  // namespace BRIVO
