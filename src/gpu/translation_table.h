#pragma once

#include "gpu/command_buffer.h"
#include "gpu/hardware_switches.h"
#include "siblings/skm.h"

namespace BRIVO {

// What the memory-layout module gets as the queue whose commands it writes: SkmBatchContext::queue and the
// argument of WriteInitialWork.
struct TranslationTableTarget {
    CommandBuffer& commands;
    const HardwareSwitches& switches;
    u64 postSyncAddress;
};

// A device's page tables of reserved resources. The memory-layout module keeps them, and changes them with
// GPU commands that it has written into the batch of a queue.
class TranslationTable {
  public:
    explicit TranslationTable(siblings::SkmClient& client);
    ~TranslationTable();
    TranslationTable(const TranslationTable&) = delete;
    TranslationTable& operator=(const TranslationTable&) = delete;

    // Their `queue` is a TranslationTableTarget.
    static const siblings::SkmQueueCallbacks& QueueCallbacks();

    // Null when the module has none for this GPU.
    siblings::SkmTranslationTable* Get() const { return table_; }

  private:
    siblings::SkmClient& client_;
    siblings::SkmTranslationTable* table_;
};

}  // namespace BRIVO
