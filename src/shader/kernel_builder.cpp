#include "shader/kernel_builder.h"

#include "shader/kernel_layout.h"
#include "shader/kernel_options.h"

namespace BRIVO {

u64 KernelBuilder::HashMlKernelProgramKey(const KernelCode& code, std::span<const u8> key) const {
    const struct [[gnu::packed]] {
        u64 codeHash;
        u64 codeSize;
        u32 platformCode;
    } head{code.hash, code.bytes.size(), compiler_.PlatformCode()};

    // The key is the description of an operator, which is small, or an option text, which may be long.
    u8 small[2048];
    const std::size_t size = sizeof head + base::AlignUp(key.size(), sizeof(u32));
    std::vector<u8> large(size > sizeof small ? size : 0);
    u8* bytes = size > sizeof small ? large.data() : small;
    base::Store<u32>(bytes, size - sizeof(u32), 0);
    std::memcpy(bytes, &head, sizeof head);
    base::CopyBytes(key, bytes + sizeof head);
    return CityHash64(bytes, size);
}

bool KernelBuilder::CanRun(const KernelProgram& cached) {
    return cached.kernel.program.constantBytes != 0 && CanBeDispatched(cached);
}

KernelBuilder::Result KernelBuilder::Store(const KernelCode& code, std::span<const u8> key,
                                           Result&& program) const {
    if (program)
        cache_.StoreProgramInShaderCache(NoPipeline, HashMlKernelProgramKey(code, key), program->record);
    return std::move(program);
}

KernelBuilder::Result KernelBuilder::CompileAndStore(const KernelCode& code, std::span<const u8> key,
                                                     const std::string& options) const {
    return Store(code, key, compiler_.CompileOpenClKernelSource(code.bytes, options, true));
}

KernelBuilder::Result KernelBuilder::BuildKzShader(const KernelCode& code, std::string options) const {
    if (ParseIntegerOption("-DCL_BIN=", options) != 0) {
        options += BinaryOption;
    } else {
        AppendCrossCompileOptions(compiler_.PlatformCode(), options);
    }
    const std::span key(reinterpret_cast<const u8*>(options.data()), options.size());
    Result found =
        cache_.LoadProgramFromShaderCache<KernelProgram>(NoPipeline, HashMlKernelProgramKey(code, key))
            .program;
    if (found && CanRun(found->record)) return found;
    return Store(code, key, compiler_.CompileOpenClKernelSource(code.bytes, options, false));
}

}  // namespace BRIVO
