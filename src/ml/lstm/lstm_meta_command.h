#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/lstm/kernel_options.h"
#include "ml/lstm/shape.h"
#include "ml/meta_command.h"
#include "ml/record_kernel.h"

namespace BRIVO {

// Records two dispatches for each step and direction: one computes the sums that the gates take, the other
// updates the cells.
class LstmMetaCommand final : public MetaCommand {
  public:
    LstmMetaCommand(const OperatorParameters& parameters, Device& device, const CreationRequest& request);

    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;
    HRESULT ReleaseKernels() override;

  private:
    struct StepKernels {
        MlKernel first;
        MlKernel later;

        const MlKernel& ForStep(u32 step) const { return step == 0 ? first : later; }
    };
    struct StepSurfaces;

    void BuildLstmKernels(Device& device);
    void RequireInputsBound(MetaCommandResources resources) const;
    StepSurfaces SurfacesOf(LstmStep step, MetaCommandResources resources) const;
    void RecordStep(CommandList& list, const StepSurfaces& surfaces, u32 step) const;

    const LstmCreateDesc lstm_;
    const LstmShape shape_;
    const ThreadGroups gemmGroups_;
    const ThreadGroups elementWiseGroups_;
    StepKernels gemm_;
    std::array<StepKernels, 2> elementWise_;  // for each direction that the LSTM has
};

}  // namespace BRIVO
