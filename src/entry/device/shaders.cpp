#include "entry/device/shaders.h"

namespace BRIVO {

void DestroyShader(Device&, HandleRecord* handle) {
    const auto* shader = static_cast<const Shader*>(Require(handle)->object);
    if (shader != nullptr && shader->kind == ddi::ShaderKind::Compute) {
        DestroyThroughRecord<ComputeShader>(handle);
    } else {
        DestroyThroughRecord<GraphicsShader>(handle);
    }
}

}  // namespace BRIVO
