#pragma once

#include "ml/description.h"
#include "ml/hardware.h"
#include "ml/meta_command.h"
#include "ml/parameters.h"

// The operator that decompresses streams of data. The driver describes it, and refuses to create it.

namespace BRIVO {

extern const OperatorParameters DStorageParameters;

HRESULT QueryDStorageLimits(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

// Knows the sizes of its buffers but has no kernel, so it refuses to execute. The driver never creates it.
class DStorageMetaCommand final : public MetaCommand {
  public:
    explicit DStorageMetaCommand(u32 streams) : MetaCommand(DStorageParameters), streams_(streams) {}

    // Ignores the stage, because only an execution has buffers. Returns one size for each buffer, and none
    // for the integers that lie between the buffers in the parameter list.
    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    std::size_t SizeCount(ddi::MetaCommandStage stage) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;

  private:
    const u64 streams_;
};

}  // namespace BRIVO
