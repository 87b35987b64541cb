#pragma once

#include <atomic>

#include "ml/convolution/variants.h"
#include "ml/meta_command.h"

namespace BRIVO {

class ConvolutionMetaCommand final : public MetaCommand {
  public:
    ConvolutionMetaCommand(const OperatorParameters& parameters, Device& device,
                           const CreationRequest& request);

    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    void Initialize(CommandList& list, MetaCommandResources resources) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;
    HRESULT ReleaseKernels() override;

  private:
    bool IsLegacy() const { return &Parameters() == &LegacyConvolutionParameters; }
    bool CopiesFilter() const { return record_.HasConstantFilter() && !kernels_.weightReorder.Exists(); }
    void BuildConvolutionBindings();
    bool IsFilterPrepared(const CommandList& list, u32 initialization) const;
    void RecordFilterPreparation(CommandList& list, u32 filter, u32 destination) const;

    const ConvolutionRecord record_;
    ConvolutionKernels kernels_;
    MlKernel copyKernel_;  // only for a managed bias, or a constant filter that is not reordered

    // Indices into the resources of an execution.
    u8 preparedFilter_;
    std::vector<u8> resourceOfSurface_;  // of the main kernel

    // Recording changes only these two members. Each initialization increments `initialization_`, and a
    // constant filter then has to be prepared again. `filterPreparedFor_` is the value of `initialization_`
    // for which the filter was last prepared. An execution that prepares the filter stores it only when its
    // list is submitted; until then, every other list prepares the filter too.
    mutable std::atomic<u32> initialization_ = 1;
    const std::shared_ptr<std::atomic<u32>> filterPreparedFor_ = std::make_shared<std::atomic<u32>>(0);
};

}  // namespace BRIVO
