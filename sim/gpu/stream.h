#pragma once

#include <iosfwd>
#include <span>
#include <string>
#include <vector>

#include "gpu/field.h"
#include "sim/gpu/command_table.h"
#include "sim/gpu/memory.h"

namespace sim {

struct Command {
    const CommandKind* kind;
    u64 address;
    std::span<const u32> dwords;

    std::string_view Name() const { return kind->name; }
    u32 operator[](std::size_t i) const { return dwords[i]; }
    // A GPU address in two dwords.
    u64 Address(std::size_t i) const { return (u64{dwords[i + 1]} << 32 | dwords[i]) & ~u64{3}; }

    // For tests, by the driver's names: Get(CmdComputeWalker::Kernel), Get(&CmdRegisterWrite::value). The GPU
    // itself never reads a command this way: it would share the driver's mistakes.
    u32 Get(BRIVO::Field field) const { return field.Decode(At(field.dword)); }
    u64 Get(BRIVO::AddressField field) const {
        return (u64{At(field.dword + 1)} << 32 | At(field.dword)) & field.Mask();
    }
    template <class Value, class Record>
    Value Get(Value Record::* member) const {
        At(sizeof(Record) / sizeof(u32) - 1);
        return base::Load<Record>(dwords.data()).*member;
    }
    // Throws if the command is shorter.
    u32 At(std::size_t i) const;
};

// A command that has run. Its words may have changed since.
struct Moment {
    u64 number = 0;  // counted from 1
    const char* name = "";
    u64 address = 0;
    std::string Describe() const { return std::string(name) + " at " + Hex(address); }
};

// "000000010040  CmdMemoryWrite             [0x20000] = 0x7"
std::string Describe(const Command& command);
std::ostream& operator<<(std::ostream& out, const Command& command);

// Follows a batch through its jumps and calls. Each command is read only when it is reached, so a command may
// write those after it.
class StreamWalker {
  public:
    // `length` counts the bytes of the batch up to its first jump; 0 if that is unknown.
    StreamWalker(GpuMemory& memory, u64 address, u64 length);

    // Reads the next command, jumps and ends included. Returns false after the last one. Throws GpuFault for
    // an unknown command, and if the stream leaves live memory.
    bool Next(Command& command);
    // Whether the command is a jump or an end. A call is not: it returns.
    static bool Leaves(const Command& command);
    bool IsInCall() const { return !returns_.empty(); }

  private:
    void Enter(u64 address);
    void Leave();
    [[noreturn]] void Fail(const std::string& what) const;

    GpuMemory& memory_;
    u64 address_ = 0;
    const u32* words_ = nullptr;
    u64 wordsLeft_ = 0;
    u64 declaredEnd_;  // 0 after the first jump
    std::vector<u64> returns_;
    const char* last_ = "the submission";
    u64 count_ = 0;
    bool isDone_ = false;
};

// The current words of a batch, as far as it can be followed. What it calls is left out: the GPU may not have
// written that yet.
std::vector<u32> WordsOfBatch(GpuMemory& memory, u64 address);

}  // namespace sim
