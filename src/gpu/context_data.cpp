#include "gpu/context_data.h"

#include "platform/module.h"
#include "platform/process.h"

namespace BRIVO {

ContextPrivateData DescribeContext() {
    const bool isCompositor = platform::IsModuleLoaded("dwm.exe") &&
                              platform::IsModuleLoaded("dwmredir.dll") &&
                              platform::IsModuleLoaded("dwmcore.dll");
    return {.processId = platform::ProcessId(), .isCompositor = isCompositor};
}

}  // namespace BRIVO
