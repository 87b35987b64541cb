#pragma once

#include <array>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "sim/gpu/stream.h"

namespace sim {

// Finds memory that two contexts use at the same time. The simulated GPU runs one batch after the other, but
// on a real one the work of several contexts overlaps, unless fences order it. An access throws GpuFault if
// it reads bytes that another context has changed, or changes bytes that another one has read. A write that
// leaves the bytes as they are is harmless, and so is one that nobody reads.
class RaceCheck {
  public:
    static constexpr u64 Processor = 0;  // for Order

    // A context begins after all earlier work, and its own work has ended when it is removed.
    void AddContext(u64 context);
    void RemoveContext(u64 context);
    // What `earlier` has done or has waited for comes before all that `later` does from now on. They are the
    // handles of contexts and fences, or Processor.
    void Order(u64 earlier, u64 later);
    // All earlier work comes before all later work.
    void OrderAll() { pages_.clear(); }

    void BeginBatch(u64 context);
    void BeginCommand(const Moment& command);
    void NoteRead(u64 address, const u8* memory, u64 size) { Note(address, memory, size, nullptr); }
    // `data` is what is written. If it is the memory itself, all bytes count as changed.
    void NoteWrite(u64 address, const u8* memory, u64 size, const void* data) {
        Note(address, memory, size, static_cast<const u8*>(data));
    }
    void Forget(const u8* memory, u64 size);

    // GPU addresses of dwords that may change while other contexts read them: both values are right for
    // these.
    std::set<u64> looseDwords;

  private:
    static constexpr u64 PageBytes = 4096;
    using Number = u32;                   // of a command, counted from 1
    using Clock = std::map<u64, Number>;  // the last command of each context that comes before something
    // The last commands of one context that used the bytes of a page. `readBefore` read what the context
    // itself has replaced since.
    struct Uses {
        std::array<Number, PageBytes> read{}, changed{}, readBefore{};
    };

    Number Now() const { return static_cast<Number>(commands_.size()); }
    void Note(u64 address, const u8* memory, u64 size, const u8* data);
    void Report(const char* does, u64 address, Number other, const char* did) const;

    std::size_t contextCount_ = 0;
    u64 context_ = 0;                                     // whose batch runs
    std::map<u64, Clock> clocks_;                         // of contexts, fences and the processor
    std::vector<Moment> commands_;                        // none while there is only one context
    std::unordered_map<u64, std::map<u64, Uses>> pages_;  // by number, then by context
};

}  // namespace sim
