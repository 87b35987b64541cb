#include "ml/mlss/shader.h"

#include <cassert>

namespace BRIVO::MLSS {

OperandLayout ShaderImpl::GetInputLayout(u32 index) const {
    return index < inputs_.size() ? inputs_[index].layout : OperandLayout::NoSuchOperand;
}

u64 ShaderImpl::GetInputSizeInBytes(u32 index) const {
    return index < inputs_.size() ? inputs_[index].bytes : 0;
}

u32 ShaderImpl::GetInputOffset(u32 index) const {
    return index < inputs_.size() && inputs_[index].offset != nullptr ? *inputs_[index].offset : 0;
}

void ShaderImpl::SetInputOffset(u32 index, u32 elements) {
    if (index < inputs_.size() && inputs_[index].offset != nullptr) *inputs_[index].offset = elements;
}

ShaderImpl* ShaderImpl::GetHelperShader(u32 index) const {
    return index < inputs_.size() ? inputs_[index].helper.get() : nullptr;
}

ThreadGroups ShaderImpl::GlobalSizes() const {
    return {groups_.x * localSizes_.x, groups_.y * localSizes_.y, groups_.z * localSizes_.z};
}

void ShaderImpl::GetDispatchArguments(u32 dispatch, std::span<u32> constants, ThreadGroups& groups,
                                      DispatchMode mode) const {
    if (dispatch != 0 || mode != DispatchMode::Whole) return;
    assert(constants.size() >= RootConstantCount());
    std::ranges::copy(rootConstants_, reinterpret_cast<u8*>(constants.data()));
    groups = groups_;
}

ShaderImpl::SourceWords ShaderImpl::SourceOfEntry() const {
    const KernelCode& code = entry_.Source();
    return std::bit_cast<SourceWords>(std::array<u64, 2>{code.hash, code.bytes.size()});
}

void ShaderImpl::TakeOperands(const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors,
                              const ForOperands<u32*>& offsets) {
    bufferArgumentCount_ = 0;
    for (u32 i = 0; i < Operand::Count; ++i) {
        Buffer& buffer = i == Operand::Output ? output_ : inputs_[i];
        buffer.offset = offsets[i];
        if (tensors[i] == nullptr) continue;
        buffer.bytes = PhysicalBytes(*tensors[i]);
        ++bufferArgumentCount_;
    }
}

void ShaderImpl::SetHelper(u32 index, OperandLayout layout, MlssShaderHandle helper) {
    inputs_[index].layout = layout;
    inputs_[index].helper = std::move(helper);
}

u64 PhysicalBytes(const MetaCommandTensorDesc& tensor) {
    return tensor.PhysicalSizeInElements * TensorDataTypeSize(tensor.DataType);
}

}  // namespace BRIVO::MLSS
