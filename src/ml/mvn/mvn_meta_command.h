#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/meta_command.h"
#include "ml/mvn/kernel_options.h"
#include "ml/record_kernel.h"

namespace BRIVO {

class MvnMetaCommand final : public MetaCommand {
  public:
    MvnMetaCommand(const OperatorParameters& parameters, Device& device, const CreationRequest& request);

    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    void Initialize(CommandList& list, MetaCommandResources resources) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;
    HRESULT ReleaseKernels() override { return ReleaseMlKernels({&kernel_, &copyKernel_}); }

  private:
    void BuildMvnMetaCommandKernel(Device& device);

    const MvnCreateDesc mvn_;
    const MvnPersistentLayout persistent_;
    MlKernel copyKernel_;  // only with a managed scale or bias
    MlKernel kernel_;
    ThreadGroups groups_;
};

}  // namespace BRIVO
