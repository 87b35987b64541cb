#pragma once

#include <memory>
#include <span>

#include "shader/shader_compiler.h"

// Compiled programs, and the ownership of what they point to.

namespace BRIVO {

// A record that the compiler module or a shader cache has filled, and a share in the memory that it points
// to. Copies share that memory, even if their records are changed, and the last one releases it. The compiler
// must outlive all programs.
template <class Record>
struct Program {
    Record record{};
    std::shared_ptr<const void> memory;
};

template <class Count>
std::span<const u8> BytesOf(const siblings::Array<const u8, Count>& buffer) {
    return {buffer.data, buffer.data != nullptr ? buffer.count : 0};
}

// Passes a record to the module's entries. Some take the whole record, others only the part from its
// `moduleProgram` on.
template <class Record>
struct RecordArgument {
    Record* record;
    operator Record*() const { return record; }
    operator siblings::ModulePart<Record>*() const {
        constexpr std::size_t offset =
            offsetof(Record, head) + offsetof(siblings::ProgramHead, moduleProgram);
        return reinterpret_cast<siblings::ModulePart<Record>*>(reinterpret_cast<u8*>(record) + offset);
    }
};

// Owns what the module holds for one record, and gives it back through `Release`.
template <auto Release, class Record>
class ModuleMemory {
  public:
    explicit ModuleMemory(const ShaderCompiler& compiler) : compiler_(compiler) {}
    ModuleMemory(const ModuleMemory&) = delete;
    ModuleMemory& operator=(const ModuleMemory&) = delete;
    ~ModuleMemory() {
        if (!isFilled_) return;
        const RecordArgument<Record> argument{&record_};
        static_cast<void>(Guard([&] {
            if constexpr (std::is_invocable_v<decltype(ShaderCompilerEntryTable{}.*Release), Record*>) {
                compiler_.CallCompilerEntry<Release>(argument);
            } else {
                compiler_.CallCompilerEntry<Release>(argument, argument);
            }
        }));
    }

    template <class Fill>
    const Record& FillBy(Fill&& fill) {
        fill(RecordArgument<Record>{&record_});
        isFilled_ = true;
        return record_;
    }

  private:
    const ShaderCompiler& compiler_;
    Record record_{};
    bool isFilled_ = false;
};

template <class Record>
Record RecordOf(siblings::Release<Record>* ShaderCompilerEntryTable::*);
template <class Record>
Record RecordOf(siblings::ReleaseShader<Record>* ShaderCompilerEntryTable::*);

// Makes a program. `fill` calls the module, which fills an empty record and later gets it back through
// `Release`.
template <auto Release, class Fill>
auto MakeProgram(const ShaderCompiler& compiler, Fill&& fill) {
    using Record = decltype(RecordOf(Release));
    auto memory = std::make_shared<ModuleMemory<Release, Record>>(compiler);
    const Record& record = memory->FillBy(std::forward<Fill>(fill));
    return Program<Record>{record, std::move(memory)};
}

// The entry that releases what a compile entry has made.
template <auto Compile>
inline constexpr std::nullptr_t ReleaseOf = nullptr;
// clang-format off
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileVsShader> = &ShaderCompilerEntryTable::ReleaseVsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileVsStage> = &ShaderCompilerEntryTable::ReleaseCachedVsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileGsShader> = &ShaderCompilerEntryTable::ReleaseGsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileGsShaderWithStreamOutput> = &ShaderCompilerEntryTable::ReleaseGsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileGsStage> = &ShaderCompilerEntryTable::ReleaseCachedGsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompilePsShader> = &ShaderCompilerEntryTable::ReleasePsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompilePsStage> = &ShaderCompilerEntryTable::ReleaseCachedPsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileHsShader> = &ShaderCompilerEntryTable::ReleaseHsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileHsStage> = &ShaderCompilerEntryTable::ReleaseCachedHsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileDsShader> = &ShaderCompilerEntryTable::ReleaseDsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileDsStage> = &ShaderCompilerEntryTable::ReleaseCachedDsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileCsProgram> = &ShaderCompilerEntryTable::ReleaseCsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileAsShader> = &ShaderCompilerEntryTable::ReleaseCachedAsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileMsShader> = &ShaderCompilerEntryTable::ReleaseCachedMsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CompileInternalKernel> = &ShaderCompilerEntryTable::ReleaseInternalCsProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CreateSignatureProgram> = &ShaderCompilerEntryTable::ReleaseSignatureProgram;
template <> inline constexpr auto ReleaseOf<&ShaderCompilerEntryTable::CreateDeviceContext> = &ShaderCompilerEntryTable::DestroyDeviceContext;
// clang-format on

// `Compile<&ShaderCompilerEntryTable::CompileVsStage>(compiler, &inputs)`: calls the entry with these
// arguments, followed by an empty record to fill.
template <auto Entry, class... Arguments>
auto Compile(const ShaderCompiler& compiler, Arguments... arguments) {
    return MakeProgram<ReleaseOf<Entry>>(
        compiler, [&](auto record) { compiler.CallCompilerEntry<Entry>(arguments..., record); });
}

// Converts a compute program to the form that dispatches use, laid out for `signature`. A program from a
// cache has that form already. The result may point into the memory of `program`, and keeps it alive.
Program<siblings::KernelBinaryRecord> BuildKernelBinaryRecord(
    const ShaderCompiler& compiler, const siblings::SignatureProgram* signature,
    const Program<siblings::CompiledCsProgram>& program, u64 instrumentationContext = 0);

}  // namespace BRIVO
