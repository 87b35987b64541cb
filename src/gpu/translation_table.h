#pragma once

#include "gpu/command_buffer.h"
#include "gpu/hardware_switches.h"
#include "siblings/skm.h"

namespace BRIVO {

// Where the memory-layout module writes GPU commands. It gets this as a `queue`, in SkmBatchContext or as the
// argument of WriteInitialWork, and passes it to the queue callbacks.
struct TranslationTableTarget {
    CommandBuffer& commands;
    const HardwareSwitches& switches;
    u64 postSyncAddress;
};

// A device's page tables of reserved resources. The memory-layout module keeps them, and changes them with
// GPU commands in the batch of a queue, which it writes through the callbacks below.
class TranslationTable {
  public:
    explicit TranslationTable(siblings::SkmClient& client);
    ~TranslationTable();
    TranslationTable(const TranslationTable&) = delete;
    TranslationTable& operator=(const TranslationTable&) = delete;

    // The callbacks' first argument, `queue`, must point to a TranslationTableTarget.
    static const siblings::SkmQueueCallbacks& QueueCallbacks();

    // Null when the module has none for this GPU.
    siblings::SkmTranslationTable* Get() const { return table_; }

  private:
    siblings::SkmClient& client_;
    siblings::SkmTranslationTable* table_;
};

}  // namespace BRIVO
