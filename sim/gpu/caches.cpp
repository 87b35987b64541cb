#include "sim/gpu/caches.h"

#include <algorithm>
#include <array>
#include <unordered_map>

namespace sim {

namespace {

constexpr u64 LineBytes = 64, PageBytes = 4096;

// Indexed by Cache. `flushBit` is the bit of CmdPipeFlush that writes the cache back and empties it.
constexpr struct CacheKind {
    const char* name;
    u32 flushBit;
} CacheKinds[] = {{"state", 1u << 2},          {"constant", 1u << 3}, {"vertex-fetch", 1u << 4},
                  {"instruction", 1u << 11},   {"texture", 1u << 10}, {"data-port", 1u << 5},
                  {"render-target", 1u << 12}, {"depth", 1u << 0}};

constexpr const CacheKind& KindOf(Cache cache) {
    return CacheKinds[static_cast<std::size_t>(cache)];
}

// The part of an access that lies in one cache line.
struct Part {
    u64 address;
    const u8* memory;
    u64 size;

    u64 Offset() const { return reinterpret_cast<u64>(memory) % LineBytes; }
    u64 Bits() const { return ~u64{0} >> (LineBytes - size) << Offset(); }
    u64 PageNumber() const { return reinterpret_cast<u64>(memory) / PageBytes; }
    u64 LineInPage() const { return reinterpret_cast<u64>(memory) % PageBytes / LineBytes; }
};

template <class Visit>
void ForEachPart(u64 address, const u8* memory, u64 size, Visit&& visit) {
    while (size != 0) {
        const u64 inLine = std::min(size, LineBytes - reinterpret_cast<u64>(memory) % LineBytes);
        visit(Part{address, memory, inLine});
        address += inLine, memory += inLine, size -= inLine;
    }
}

// Copies the whole line that contains the part. The sanitizers must not check this: the line's other bytes
// may lie outside any allocation, or another thread of the application may be writing them.
[[gnu::no_sanitize("address", "thread")]] void CopyLine(const Part& part, u8* copy) {
    using Word [[gnu::may_alias]] = u64;
    const auto* from = reinterpret_cast<const Word*>(part.memory - part.Offset());
    for (u64 i = 0; i < LineBytes / sizeof(Word); ++i) reinterpret_cast<Word*>(copy)[i] = from[i];
}

}  // namespace

class GpuCaches::OneCache final : public GpuMemory {
  public:
    OneCache(GpuCaches& all, const CacheKind& kind) : all_(all), kind_(kind) {}

    Run Reach(u64 address) override { return all_.Reach(address); }

    void NoteRead(u64 address, const u8* memory, u64 size) override {
        all_.races.NoteRead(address, memory, size);
        all_.ExpectWrittenBack(this, address, memory, size);
        lastRead_ = all_.now_.number;
        ForEachPart(address, memory, size, [&](const Part& part) {
            Line& line = Take(part);
            line.readBytes = part.Bits() | (line.read.number > all_.lastStall_ ? line.readBytes : 0);
            line.read = all_.now_;
            if (std::memcmp(&line.bytes[part.Offset()], part.memory, part.size) != 0)
                all_.Fail("reads stale bytes at " + Hex(part.address) + ", in the " + kind_.name +
                          " cache since " + line.loaded.Describe());
        });
    }

    void NoteWrite(u64 address, const u8* memory, u64 size, const void* data) override {
        all_.races.NoteWrite(address, memory, size, data);
        all_.ExpectWrittenBack(this, address, memory, size);
        // Draws run in order, so without a stall they may write what earlier draws have read through this
        // cache. Dispatches may not.
        all_.ExpectNoReader(&kind_ != &KindOf(Cache::DataPort) ? this : nullptr, address, memory, size);
        lastWrite_ = all_.now_.number;
        ForEachPart(address, memory, size, [&](const Part& part) {
            Line& line = Take(part);
            std::memcpy(&line.bytes[part.Offset()], static_cast<const u8*>(data) + (part.memory - memory),
                        part.size);
            line.unwritten = Unwritten(line) | part.Bits();
            if (line.written.number != lastWrite_) {
                line.byOthers = WrittenByOthers(line);
                line.byLast = 0;
                line.written = all_.now_;
            }
            line.byLast |= part.Bits();
        });
    }

    void ExpectWrittenBack(u64 address, const u8* memory, u64 size) {
        if (lastWrite_ <= lastWriteBack_) return;
        ForEachPart(address, memory, size, [&](const Part& part) {
            const auto page = pages_.find(part.PageNumber());
            if (page == pages_.end()) return;
            const Line& line = (*page->second)[part.LineInPage()];
            if ((Unwritten(line) & part.Bits()) != 0)
                all_.Fail("needs the bytes at " + Hex(part.address) + ", which " + line.written.Describe() +
                          " has left in the " + kind_.name + " cache");
        });
    }

    void ExpectNoReader(u64 address, const u8* memory, u64 size) const {
        if (lastRead_ <= all_.lastStall_) return;
        ForEachPart(address, memory, size, [&](const Part& part) {
            const auto page = pages_.find(part.PageNumber());
            if (page == pages_.end()) return;
            const Line& line = (*page->second)[part.LineInPage()];
            if (line.read.number > all_.lastStall_ && line.read.number != all_.now_.number &&
                (line.readBytes & part.Bits()) != 0)
                all_.Fail("does not wait for " + line.read.Describe() +
                          ", which may still read the bytes at " + Hex(part.address));
        });
    }

    void Flush(u32 flags) {
        if ((flags & kind_.flushBit) != 0) lastEmptied_ = lastWriteBack_ = all_.now_.number;
    }
    void WriteBack() { lastWriteBack_ = all_.now_.number; }
    void Forget(u64 firstPage, u64 count) {
        std::erase_if(pages_, [&](const auto& page) { return page.first - firstPage < count; });
    }

  private:
    // `readBytes` and the masks after it have a bit for each byte.
    struct Line {
        alignas(u64) u8 bytes[LineBytes];
        Moment loaded, written, read;
        u64 readBytes;  // since the last stall
        u64 unwritten;  // not yet written back to memory
        u64 byLast;     // written by the last command that wrote here
        u64 byOthers;   // written by the commands before it, since the last stall
    };
    using Page = std::array<Line, PageBytes / LineBytes>;

    // Returns the cached line, after loading it if the cache does not have it.
    Line& Take(const Part& part) {
        std::unique_ptr<Page>& page = pages_[part.PageNumber()];
        if (page == nullptr) page = std::make_unique<Page>();
        Line& line = (*page)[part.LineInPage()];
        if (line.loaded.number <= lastEmptied_) {
            CopyLine(part, line.bytes);
            line.loaded = all_.now_;
        }
        // Only dispatches need a stall: draws run in order.
        if (&kind_ == &KindOf(Cache::DataPort) && (WrittenByOthers(line) & part.Bits()) != 0)
            all_.Fail("does not wait for " + line.written.Describe() + ", which writes the bytes at " +
                      Hex(part.address));
        return line;
    }

    u64 Unwritten(const Line& line) const {
        return line.written.number > lastWriteBack_ ? line.unwritten : 0;
    }
    u64 WrittenByOthers(const Line& line) const {
        if (line.written.number <= all_.lastStall_) return 0;
        return line.written.number == all_.now_.number ? line.byOthers : line.byOthers | line.byLast;
    }

    GpuCaches& all_;
    const CacheKind& kind_;
    std::unordered_map<u64, std::unique_ptr<Page>> pages_;
    u64 lastRead_ = 0, lastWrite_ = 0, lastWriteBack_ = 0, lastEmptied_ = 0;  // numbers of commands
};

GpuCaches::GpuCaches(GpuMemory& memory) : memory_(memory) {
    for (const CacheKind& kind : CacheKinds) caches_.push_back(std::make_unique<OneCache>(*this, kind));
}

GpuCaches::~GpuCaches() = default;

GpuMemory& GpuCaches::Through(Cache cache) {
    return *caches_[static_cast<std::size_t>(cache)];
}

void GpuCaches::NoteRead(u64 address, const u8* memory, u64 size) {
    races.NoteRead(address, memory, size);
    ExpectWrittenBack(nullptr, address, memory, size);
    for (const auto& [late, command] : lateStores_) {
        if (late < address + size && address < late + sizeof(u64))
            Fail("does not wait for " + command.Describe() + ", which writes the bytes at " + Hex(late));
    }
}

void GpuCaches::NoteWrite(u64 address, const u8* memory, u64 size, const void* data) {
    races.NoteWrite(address, memory, size, data);
    ExpectWrittenBack(nullptr, address, memory, size);
    ExpectNoReader(nullptr, address, memory, size);
}

void GpuCaches::ExpectWrittenBack(const OneCache* except, u64 address, const u8* memory, u64 size) {
    for (const auto& cache : caches_) {
        if (cache.get() != except) cache->ExpectWrittenBack(address, memory, size);
    }
}

void GpuCaches::ExpectNoReader(const OneCache* except, u64 address, const u8* memory, u64 size) {
    for (const auto& cache : caches_) {
        if (cache.get() != except) cache->ExpectNoReader(address, memory, size);
    }
}

void GpuCaches::BeginSubmission() {
    Flush(StallBit);
    for (const auto& cache : caches_) cache->WriteBack();
}

void GpuCaches::BeginCommand(const Command& command) {
    now_ = {now_.number + 1, command.kind->name, command.address};
    races.BeginCommand(now_);
    NoteRead(command.address, reinterpret_cast<const u8*>(command.dwords.data()),
             command.dwords.size_bytes());
}

void GpuCaches::Flush(u32 flags) {
    if ((flags & StallBit) != 0) {
        lastStall_ = now_.number;
        lateStores_.clear();
    }
    for (const auto& cache : caches_) cache->Flush(flags);
}

void GpuCaches::ExpectIdle() const {
    if (lastWork_.number > lastStall_)
        Fail("does not wait for " + lastWork_.Describe() + ", which may still be running");
}

void GpuCaches::StoreLate(u64 address, u64 value) {
    Store<u64>(address, value);
    lateStores_.emplace_back(address, now_);
}

void GpuCaches::Forget(const u8* memory, u64 size) {
    const u64 firstPage = reinterpret_cast<u64>(memory) / PageBytes;
    for (const auto& cache : caches_) cache->Forget(firstPage, (size + PageBytes - 1) / PageBytes);
    races.Forget(memory, size);
}

void GpuCaches::Fail(const std::string& what) const {
    throw GpuFault(now_.Describe() + " " + what + ".");
}

}  // namespace sim
