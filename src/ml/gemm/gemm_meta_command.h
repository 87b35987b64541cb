#pragma once

#include "ml/gemm/kernel_choice.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/meta_command.h"

namespace BRIVO {

class GemmMetaCommand final : public MetaCommand {
  public:
    GemmMetaCommand(const OperatorParameters& parameters, Device& device, const CreationRequest& request);

    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    void Initialize(CommandList& list, MetaCommandResources resources) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;
    HRESULT ReleaseKernels() override {
        return ReleaseMlKernels({&kernel_, managed_ != nullptr ? &managed_->copyKernel : nullptr});
    }

  private:
    // Where the managed operands lie in the persistent resource.
    struct PersistentOperands {
        PerOperand offsets{};  // in elements; 0 for operands that are not managed
        u64 bytes = 0;

        static PersistentOperands Of(const GemmCreateDesc& gemm);
    };
    // What an initialization needs to copy the managed operands into the persistent resource.
    struct ManagedOperands {
        GemmCreateDesc gemm;
        PersistentOperands layout;
        MlKernel copyKernel;
    };

    GemmMetaCommand(const OperatorParameters& parameters, Device& device, const GemmCreateDesc& gemm);
    void BuildGemmMetaCommandKernel(Device& device, const GemmCreateDesc& gemm, const PerOperand& offsets);
    template <class Choice, class FormatOptions>
    void Take(Device& device, const GemmCreateDesc& gemm, const Choice& choice, FormatOptions format);
    void ChooseSurfaces(const GemmCreateDesc& gemm, bool swapsOperands);

    std::array<u64, 4> bytesOfOperand_;         // A, B, C and the output
    std::unique_ptr<ManagedOperands> managed_;  // null if no operand is managed

    // The one dispatch of an execution.
    MlKernel kernel_;
    ThreadGroups groups_;
    std::array<u8, 4> resourceOfSurface_{};
    u32 surfaceCount_ = 0;
    std::array<u32, sizeof(GemvRootConstants) / sizeof(u32)> constants_;
    u32 constantCount_ = 0;
};

}  // namespace BRIVO
