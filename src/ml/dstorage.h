#pragma once

#include "ml/description.h"
#include "ml/hardware.h"
#include "ml/meta_command.h"
#include "ml/parameters.h"

// The operator that decompresses streams of data. The driver describes it, and refuses to create it.

namespace BRIVO {

extern const OperatorParameters DStorageParameters;

HRESULT QueryDStorageLimits(const ddi::MetaCommandQueryData& data, const MlHardware& hardware);

// It knows the sizes of its buffers, and has no kernel: an execution is refused. Nothing uses it yet.
class DStorageMetaCommand final : public MetaCommand {
  public:
    explicit DStorageMetaCommand(u32 streams) : MetaCommand(DStorageParameters), streams_(streams) {}

    // Only an execution has buffers. They are counted without the numbers that stand between them in its
    // list.
    RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const override;
    std::size_t SizeCount(ddi::MetaCommandStage stage) const override;
    void Execute(CommandList& list, MetaCommandResources resources) const override;

  private:
    const u64 streams_;
};

}  // namespace BRIVO
