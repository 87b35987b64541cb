#include "ml/mlss/buffer_plan.h"

#include "ml/persistent_layout.h"

namespace BRIVO::MLSS {

namespace {

struct PlannedBuffers {
    PersistentLayout persistent;
    PersistentLayout temporary;
};

bool IsKept(const TensorShape& tensor) {
    return tensor.Flags != TensorFlags::None;
}

// The next three functions return the region's offset in elements of the tensor, not of what a helper writes.
u32 PlaceRegion(u64 bytes, const TensorShape& tensor, PersistentLayout& buffer) {
    const u64 firstByte = buffer.Reserve(bytes, TensorDataType::Uint8);
    const u64 elementSize = TensorDataTypeSize(tensor.DataType);
    return elementSize != 0 ? Word(firstByte / elementSize) : 0;
}

u32 PlaceMlssHelperOutput(ShaderImpl& helper, const TensorShape& tensor, PersistentLayout& buffer) {
    const u32 offset = PlaceRegion(helper.GetOutputSizeInBytes(), tensor, buffer);
    helper.SetOutputOffset(offset);
    return offset;
}

u32 PlaceCopy(const TensorShape& tensor, PlannedBuffers& buffers) {
    return PlaceRegion(TensorSpanBytes(tensor), tensor, buffers.persistent);
}

void PlanMlssInputResource(ShaderImpl& shader, u32 operand, const TensorShape& tensor,
                           PlannedBuffers& buffers) {
    const u32 index = shader.SwapsOperands() && operand != Operand::C ? Operand::B - operand : operand;
    if (shader.GetInputLayout(index) != OperandLayout::AsDescribed) {
        PersistentLayout& buffer = IsKept(tensor) ? buffers.persistent : buffers.temporary;
        shader.SetInputOffset(index, PlaceMlssHelperOutput(*shader.GetHelperShader(index), tensor, buffer));
    } else if (IsKept(tensor)) {
        shader.SetInputOffset(index, PlaceCopy(tensor, buffers));
    }
}

// Unlike an input, the output needs no helper: every kernel writes it in the layout that is described.
void PlanMlssOutputResource(ShaderImpl& shader, const TensorShape& output, PlannedBuffers& buffers) {
    if (IsKept(output)) shader.SetOutputOffset(PlaceCopy(output, buffers));
}

}  // namespace

PlannedBytes PlanMlssShaderResources(ShaderImpl& shader,
                                     const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors) {
    PlannedBuffers buffers;
    if (ShaderImpl* mask = shader.GetMaskShader())
        PlaceMlssHelperOutput(*mask, *tensors[Operand::Input], buffers.persistent);
    for (const u32 operand : {Operand::Input, Operand::Filter, Operand::Bias}) {
        if (tensors[operand] != nullptr) PlanMlssInputResource(shader, operand, *tensors[operand], buffers);
    }
    PlanMlssOutputResource(shader, *tensors[Operand::Output], buffers);
    return {buffers.persistent.Bytes(), buffers.temporary.Bytes()};
}

}  // namespace BRIVO::MLSS
