#include "core/adapter.h"

#include "siblings/load.h"

namespace BRIVO {

Adapter::Adapter(const ddi::OpenAdapterArguments& arguments, const ddi::FrontEndAdapterBlock& frontEnd)
    : block(frontEnd),
      callbacks(arguments.callbacks),
      profile(block),
      controlPanel(ReadControlPanel3DSettings()),
      instrumentation(block),
      layoutModule(block),
      switches(DecodeHardwareSwitches(block)),
      compiler(block, profile.ProfileFlags, instrumentation.IsAttached(), this),
      kernelCompiler(block, compiler.CompilerStatusByte(), instrumentation.IsAttached()),
      plugin(block, switches.engineCount),
      frontEndStamp(siblings::GetModuleFileStamp(block, "qrd12umd64.dll")),
      compilerStamp(siblings::GetModuleFileStamp(block, "zsb64.dll")) {
    block.runtimeAdapter = arguments.runtimeAdapter;
}

}  // namespace BRIVO
