#include "siblings/compiler.h"

// The stand-in for the shader-compiler module.

namespace {

using namespace siblings;

bool Initialize(const ddi::PlatformDescription*, const CompilerPlatformArgs*, const CompilerInitOptions*,
                CompilerObject* object) {
    object->handle = CompilerHandle{reinterpret_cast<u64>(object)};
    return true;
}

void Close(CompilerObject* object) {
    object->handle = {};
}

}  // namespace

extern "C" [[gnu::visibility("default")]] void OpenCompiler12(const siblings::CompilerOpenArgs* arguments) {
    CompilerEntries& entries = *arguments->entries;
    entries.Initialize = Initialize;
    entries.Close = Close;
}
