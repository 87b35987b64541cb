#pragma once

#include <memory>

#include "ml/mlss/catalogue.h"
#include "ml/record_kernel.h"

namespace BRIVO::MLSS {

// The form in which a kernel needs an input. All but the first and the last are written by a helper.
enum class OperandLayout : u32 {
    AsDescribed,
    Columns,
    Padded,
    OsIyxOsv16,
    OsIOsv16,
    OsIOsv8Ai8,
    OsIOsv16Ai8,
    OsIyxOsv16Rotated,
    IYxsOsYxsv2Osv16,
    IyXsOsXsv2Osv8Ao32,
    IyXsOsXsv2Osv16Ao32,
    Image2D,
    Winograd2x3,
    Winograd6x3,
    NoSuchOperand,
};

enum class DispatchMode : u32 {
    Whole,
    OffsetsOnly,  // updates only the offsets in the constants of an earlier dispatch
};

class ShaderImpl;
using MlssShaderHandle = std::unique_ptr<ShaderImpl>;

// One kernel of the catalogue, prepared for one description: all that is needed to compile and to dispatch
// it, and the helpers that run before it. Offsets count elements of their operand. For an index beyond the
// three inputs, getters return 0, null or `NoSuchOperand`, and setters do nothing.
class ShaderImpl {
  public:
    static constexpr u32 MaxRootConstants = 24;

    ShaderImpl(const ShaderImpl&) = delete;
    ShaderImpl& operator=(const ShaderImpl&) = delete;
    virtual ~ShaderImpl() = default;

    // Compiling. In some shaders, the options and the block contain the offsets, so set those first.
    const MlssKernelEntry& Entry() const { return entry_; }
    virtual std::string GetBuildOptions() const = 0;
    std::span<const u8> GetParameterBlock() const { return parameterBlock_; }  // changes with the options

    // Placing operands.
    OperandLayout GetInputLayout(u32 index) const;
    u64 GetInputSizeInBytes(u32 index) const;
    u32 GetInputOffset(u32 index) const;
    void SetInputOffset(u32 index, u32 elements);
    u64 GetOutputSizeInBytes() const { return output_.bytes; }
    u32 GetOutputOffset() const { return *output_.offset; }
    void SetOutputOffset(u32 elements) { *output_.offset = elements; }
    // Whether the shader's first input is the description's second tensor, and the other way round.
    bool SwapsOperands() const { return swapsOperands_; }

    // Helpers. The mask shader reads nothing and writes the kernel's last buffer: a mask or Winograd's
    // parameters.
    ShaderImpl* GetHelperShader(u32 index) const;
    ShaderImpl* GetMaskShader() const { return mask_.get(); }
    bool HasInputBuffer() const { return inputs_[0].offset != nullptr; }
    bool HasOutputBuffer() const { return output_.offset != nullptr; }

    // Dispatching.
    u32 BufferArgumentCount() const { return bufferArgumentCount_; }
    // The order of the buffer arguments: the position of each Operand, then that of the mask, as if none were
    // absent. Empty if the arguments come in the order of the operands.
    std::span<const u32> ArgumentSlots() const { return argumentSlots_; }
    u32 RootConstantCount() const { return static_cast<u32>(rootConstants_.size() / sizeof(u32)); }
    u32 DispatchCount() const { return dispatchCount_; }
    ThreadGroups LocalSizes() const { return localSizes_; }
    ThreadGroups GlobalSizes() const;
    // Writes nothing for a dispatch or a mode that the shader does not support. Never allocates.
    virtual void GetDispatchArguments(u32 dispatch, std::span<u32> constants, ThreadGroups& groups,
                                      DispatchMode mode = DispatchMode::Whole) const;

  protected:
    struct Buffer {
        u64 bytes = 0;
        u32* offset = nullptr;  // a word of the parameter block or of the root constants
        OperandLayout layout = OperandLayout::AsDescribed;
        MlssShaderHandle helper;
    };

    // The head of a parameter block, in words because the blocks are not multiples of 8 bytes.
    struct SourceWords {
        std::array<u32, 2> SourceHash;
        std::array<u32, 2> SourceSize;
    };
    template <class Params>
    struct ParameterBlock {
        SourceWords source;
        Params params;
    };

    explicit ShaderImpl(const MlssKernelEntry& entry) : entry_(entry) {}

    SourceWords SourceOfEntry() const;
    // Both must be members of the shader, which keeps pointing to them.
    template <class Block, class Constants>
    void Expose(const Block& block, const Constants& constants) {
        parameterBlock_ = {reinterpret_cast<const u8*>(&block), sizeof block};
        if constexpr (!std::is_empty_v<Constants>)
            rootConstants_ = {reinterpret_cast<const u8*>(&constants), sizeof constants};
    }
    // Sets up the buffers for the operator's tensors as described. For `offsets`, see `Buffer::offset`.
    void TakeOperands(const TensorList<MetaCommandTensorDesc, Operand::Count>& tensors,
                      const ForOperands<u32*>& offsets);
    void SetHelper(u32 index, OperandLayout layout, MlssShaderHandle helper);

    std::array<Buffer, Operand::Output> inputs_;
    Buffer output_;
    MlssShaderHandle mask_;
    bool swapsOperands_ = false;
    u32 bufferArgumentCount_ = 2;
    std::span<const u32> argumentSlots_;
    u32 dispatchCount_ = 1;
    ThreadGroups groups_;
    ThreadGroups localSizes_;

  private:
    const MlssKernelEntry& entry_;
    std::span<const u8> parameterBlock_;
    std::span<const u8> rootConstants_;
};

u64 PhysicalBytes(const MetaCommandTensorDesc& tensor);

// Narrows a size, stride or attribute of a selectable description, all of which fit.
constexpr u32 Word(u64 value) {
    return static_cast<u32>(value);
}

}  // namespace BRIVO::MLSS
