#include "sim/gpu/stream.h"

namespace sim {

namespace {

constexpr u64 MaximumCommands = 1'000'000;
constexpr u32 BatchEnd = 0x05000000;
constexpr u32 Jump = 0x18800101;
constexpr u32 Call = 0x400000;  // in the header of a jump

}  // namespace

StreamWalker::StreamWalker(GpuMemory& memory, u64 address, u64 length)
    : memory_(memory), declaredEnd_(length != 0 ? address + length : 0) {
    Enter(address);
}

void StreamWalker::Fail(const std::string& what) const {
    throw GpuFault(what + " at " + Hex(address_) + ", after " + last_ + ".");
}

void StreamWalker::Enter(u64 address) {
    const GpuMemory::Run run = memory_.Reach(address);
    address_ = address;
    if (run.memory == nullptr || address % 4 != 0) Fail("There is no command stream");
    words_ = reinterpret_cast<const u32*>(run.memory);
    wordsLeft_ = run.size / 4;
}

void StreamWalker::Leave() {
    if (returns_.empty()) {
        isDone_ = true;
        return;
    }
    const u64 address = returns_.back();
    returns_.pop_back();
    Enter(address);
}

bool StreamWalker::Next(Command& command) {
    if (isDone_) return false;
    if (++count_ > MaximumCommands) Fail("The stream does not end: it has too many commands, the last");
    if (wordsLeft_ == 0) Fail("The stream continues past the end of its memory");
    command.kind = FindCommand(*words_);
    if (command.kind == nullptr) Fail("Unknown command " + Hex(*words_));
    const u32 dwords = command.kind->Dwords(*words_);
    if (dwords > wordsLeft_) Fail(std::string("The memory ends inside ") + command.kind->name);
    if (declaredEnd_ != 0 && address_ + 4 * dwords > declaredEnd_) {
        Fail(std::string("The length of the submission does not include ") + command.kind->name);
    }
    command.address = address_;
    command.dwords = {words_, dwords};
    last_ = command.kind->name;
    words_ += dwords;
    wordsLeft_ -= dwords;
    address_ += 4 * dwords;

    if (command[0] == BatchEnd) {
        Leave();
    } else if ((command[0] & ~Call) == Jump) {
        declaredEnd_ = 0;
        if ((command[0] & Call) != 0) returns_.push_back(address_);
        Enter(command.Address(1));
    }
    return true;
}

bool StreamWalker::Leaves(const Command& command) {
    return command[0] == BatchEnd || command[0] == Jump;
}

std::vector<u32> WordsOfBatch(GpuMemory& memory, u64 address) {
    std::vector<u32> words;
    try {
        StreamWalker stream(memory, address, 0);
        Command command;
        for (bool isCalled = false; stream.Next(command); isCalled = stream.IsInCall()) {
            if (!isCalled) words.insert(words.end(), command.dwords.begin(), command.dwords.end());
        }
    } catch (const GpuFault&) {
        // The fault is reported when the batch runs.
    }
    return words;
}

}  // namespace sim
