#include "sim/gpu/race_check.h"

#include <algorithm>
#include <utility>

namespace sim {

void RaceCheck::AddContext(u64 context) {
    ++contextCount_;
    Clock& own = clocks_[context];
    for (const auto& entry : clocks_) own[entry.first] = Now();
}

void RaceCheck::RemoveContext(u64 context) {
    Order(context, Processor);
    if (--contextCount_ >= 2) return;
    // Nothing runs beside a single context, so there is nothing to remember.
    pages_.clear();
    clocks_.clear();
    commands_.clear();
}

void RaceCheck::Order(u64 earlier, u64 later) {
    Clock& clock = clocks_[later];
    for (const auto& [context, number] : clocks_[earlier]) clock[context] = std::max(clock[context], number);
}

void RaceCheck::BeginBatch(u64 context) {
    Order(Processor, context);
    context_ = context;
}

void RaceCheck::BeginCommand(const Moment& command) {
    if (contextCount_ < 2) return;
    commands_.push_back(command);
    clocks_[context_][context_] = Now();
}

void RaceCheck::Note(u64 address, const u8* memory, u64 size, const u8* data) {
    if (contextCount_ < 2) return;
    const auto isChanged = [&](u64 i) { return data == memory || data[i] != memory[i]; };
    for (u64 first = 0, end; first < size; first = end) {
        const u64 place = reinterpret_cast<u64>(memory + first), start = place % PageBytes - first;
        end = std::min(size, PageBytes - start);
        std::map<u64, Uses>& page = pages_[place / PageBytes];
        for (auto& [context, uses] : page) {
            const Number known = clocks_[context_][context];
            if (context == context_ || known == clocks_[context][context]) continue;
            for (u64 i = first; i < end; ++i) {
                Number &read = uses.read[start + i], &changed = uses.changed[start + i];
                if (data == nullptr) {
                    if (changed > known) Report("reads", address + i, changed, "changes");
                } else if (isChanged(i)) {
                    if (read > known) Report("changes", address + i, read, "reads");
                } else if (changed > known) {
                    // Both write the same value. That is harmless if the other one has never seen another.
                    if (uses.readBefore[start + i] > known)
                        Report("changes", address + i, uses.readBefore[start + i], "reads");
                    changed = 0;
                }
            }
        }
        Uses& own = page[context_];
        for (u64 i = first; i < end; ++i) {
            if (data == nullptr) {
                own.read[start + i] = Now();
            } else if (isChanged(i)) {
                own.changed[start + i] = Now();
                own.readBefore[start + i] = own.read[start + i];
            }
        }
    }
}

void RaceCheck::Forget(const u8* memory, u64 size) {
    const u64 firstPage = reinterpret_cast<u64>(memory) / PageBytes;
    std::erase_if(pages_, [&](const auto& page) { return page.first - firstPage < size / PageBytes; });
}

void RaceCheck::Report(const char* does, u64 address, Number other, const char* did) const {
    if (looseDwords.contains(address & ~u64{3})) return;
    throw GpuFault(commands_.back().Describe() + " " + does + " the bytes at " + Hex(address) + ", which " +
                   commands_[other - 1].Describe() + " " + did +
                   " on another queue. No fence orders the two.");
}

}  // namespace sim
