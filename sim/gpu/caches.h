#pragma once

#include <memory>
#include <vector>

#include "sim/gpu/memory.h"

namespace sim {

struct Command;

// What the caches of the GPU would hold. They change no byte: every write is in memory at once. But an access
// that would go wrong where caches wait for a command to flush or invalidate them throws GpuFault, which
// names both commands. The object's own reads and writes are those of the command streamer, which has no
// cache.
class GpuCaches final : public GpuMemory {
  public:
    explicit GpuCaches(GpuMemory& memory);
    ~GpuCaches();

    GpuMemory& Through(Cache cache) override;
    Run Reach(u64 address) override { return memory_.Reach(address); }
    void NoteRead(u64 address, const u8* memory, u64 size) override;
    void NoteWrite(u64 address, const u8* memory, u64 size, const void* data) override;

    // The last one has left everything written back, but nothing invalidated.
    void BeginSubmission();
    // What follows is done by this command.
    void BeginCommand(const Command& command);
    // With the bits of a CmdPipeFlush.
    static constexpr u32 StallBit = 1u << 20;
    void Flush(u32 flags);
    // The command starts work that goes on beside those behind it, up to a stall.
    void BeginWork() { lastWork_ = now_; }
    // Goes in front of what would disturb such work.
    void ExpectIdle() const;
    // The command's own write comes behind earlier work: the command streamer does not see it before a stall.
    void StoreLate(u64 address, u64 value);

    // The memory goes back to the system.
    void Forget(const u8* memory, u64 size);

  private:
    class OneCache;
    struct Moment {
        u64 number = 0;  // of the command that ran, from 1 on
        const char* name = "";
        u64 address = 0;
        std::string Describe() const { return std::string(name) + " at " + Hex(address); }
    };
    void ExpectWrittenBack(const OneCache* asker, u64 address, const u8* memory, u64 size);
    void ExpectNoReader(const OneCache* writer, u64 address, const u8* memory, u64 size);
    [[noreturn]] void Fail(const std::string& what) const;

    GpuMemory& memory_;
    std::vector<std::unique_ptr<OneCache>> caches_;  // by their number
    Moment now_;
    u64 lastStall_ = 0;  // the number of a command
    Moment lastWork_;
    std::vector<std::pair<u64, Moment>> lateStores_;  // of 8 bytes, since the last stall
};

}  // namespace sim
