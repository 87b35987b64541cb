#include "blt/copy_piece.h"

namespace BRIVO {

namespace {

constexpr u32 TargetAndSource = 2;

}  // namespace

[[gnu::flatten]] void BeginCopy(KernelDispatchPackage& package, const CopySetup& setup) {
    struct NoDepth {
        CmdDepthBuffer depth = CmdDepthBuffer::Null();
        CmdHierDepthBuffer hierarchicalDepth;
        CmdClearParameters clearParameters{.isValid = false};
    };
    package.Begin(BltPipelineStateTemplate, setup.width, setup.height, TargetAndSource);
    package.EmitDrawState(CopyPixelShader, setup.kernel, setup.sampleCountCode);
    new (package.commands) NoDepth;
}

void BeginTileCopy(KernelDispatchPackage& package, const CopySetup& setup) {
    package.Begin(CopyTilesPipelineStateTemplate, setup.width, setup.height, TargetAndSource);
    package.EmitDrawState(CopyPixelShader, setup.kernel, setup.sampleCountCode);
}

}  // namespace BRIVO
