#pragma once

#include <memory>
#include <vector>

#include "sim/gpu/race_check.h"

namespace sim {

// Tracks what the caches of a real GPU would hold, to find missing flushes and stalls. Data is not affected:
// every write is in memory at once. An access that would go wrong on a real GPU throws a GpuFault that names
// both commands. Reads and writes that do not go `Through` a cache are those of the command streamer, which
// has none.
class GpuCaches final : public GpuMemory {
  public:
    explicit GpuCaches(GpuMemory& memory);
    ~GpuCaches();

    GpuMemory& Through(Cache cache) override;
    Run Reach(u64 address) override { return memory_.Reach(address); }
    void NoteRead(u64 address, const u8* memory, u64 size) override;
    void NoteWrite(u64 address, const u8* memory, u64 size, const void* data) override;

    // Writes all caches back, as the GPU does at the end of a submission, but invalidates none.
    void BeginSubmission();
    // Starts a command: the accesses that follow belong to it.
    void BeginCommand(const Command& command);
    static constexpr u32 StallBit = 1u << 20;  // of CmdPipeFlush
    // `flags` are those of a CmdPipeFlush.
    void Flush(u32 flags);
    // The command starts work that runs in parallel with later commands, up to the next stall.
    void BeginWork() { lastWork_ = now_; }
    // Throws GpuFault if parallel work may still be running. Called before a command that would disturb it.
    void ExpectIdle() const;
    // Writes a value that a real GPU writes only when earlier work is done: the command streamer may not read
    // it before a stall.
    void StoreLate(u64 address, u64 value);

    // Called when memory is freed: the caches drop its lines.
    void Forget(const u8* memory, u64 size);

    RaceCheck races;  // is told of all accesses, too

  private:
    class OneCache;
    void ExpectWrittenBack(const OneCache* except, u64 address, const u8* memory, u64 size);
    void ExpectNoReader(const OneCache* except, u64 address, const u8* memory, u64 size);
    [[noreturn]] void Fail(const std::string& what) const;

    GpuMemory& memory_;
    std::vector<std::unique_ptr<OneCache>> caches_;  // indexed by Cache
    Moment now_;
    u64 lastStall_ = 0;  // the number of a command
    Moment lastWork_;
    std::vector<std::pair<u64, Moment>> lateStores_;  // addresses that StoreLate got since the last stall
};

}  // namespace sim
