#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/meta_command.h"
#include "ml/pooling/kernel_choice.h"

namespace BRIVO {

class PoolingMetaCommand final : public MetaCommand {
  public:
    PoolingMetaCommand(const OperatorParameters& parameters, Device& device, const CreationRequest& request);

    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;
    HRESULT ReleaseKernels() override { return kernel_.ReleaseMlKernelObject(); }

  private:
    void BuildPoolingMetaCommandKernel(Device& device, const MlHardware& hardware);

    const PoolingCreateDesc pooling_;
    MlKernel kernel_;
    ThreadGroups groups_;
    bool isPluginKernel_ = false;
};

}  // namespace BRIVO
