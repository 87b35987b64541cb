#include "queue/marker_report.h"

#include "cmdlist/entry.h"

namespace BRIVO {

namespace {

bool IsTracked(const CommandList& list) {
    return (list.listFlags & TimingRecord::Tracked) != 0;
}

// Rewrites a recorded command, or overwrites it with no-ops.
template <class Command>
void Rewrite(Command* place, const Command& command, bool isNeeded) {
    if (isNeeded) {
        ::new (place) Command(command);
    } else {
        std::memset(static_cast<void*>(place), 0, sizeof command);
    }
}

// WriteStart and WriteEnd write only if something changes: the list may already be running.
void WriteStart(CommandList& list, bool isNeeded) {
    TimingRecord& timing = list.state.timing;
    if (std::exchange(timing.writesStart, isNeeded) == isNeeded) return;
    for (u32 half = 0; half < 2; ++half) {
        const CmdRegisterStore store{.offset = Register::Timestamp + 4 * half,
                                     .destination = timing.startSlot + 4 * half};
        Rewrite(timing.start[half], store, isNeeded);
    }
}
void WriteEnd(CommandList& list, u64 slot) {
    TimingRecord& timing = list.state.timing;
    if (std::exchange(timing.writtenEnd, slot) == slot) return;
    Rewrite(timing.end, TimestampCommand(list.device.switches, slot), slot != 0);
}

}  // namespace

void MarkerReport::GatherListMarkers(std::span<const HandleRecord* const> lists, const CommandList& first,
                                     bool ofAllLists) {
    mode_ = !IsTracked(first) ? None : ofAllLists ? OfAllLists : OfOneList;
    if (mode_ == None) return;
    ++sequence_;
    lists_.clear();
    allocations_.clear();
    chunks_.clear();
    chunkSizes_.clear();
    if (mode_ == OfAllLists) return GatherAllMarkers(lists);
    AddList(first);
    AddChunks(first.state.timing, false);
}

// Lists that run together are timed as one, from the start of the first to the end of the last. The end time
// goes to the first list's slot. Lists without markers are reported without times.
void MarkerReport::GatherAllMarkers(std::span<const HandleRecord* const> lists) {
    marked_.clear();
    for (const HandleRecord* handle : lists) {
        CommandList& list = ListFromHandle(handle);
        if (!list.Batch() || !IsTracked(list)) continue;
        AddList(list);
        if (!list.state.timing.markers.empty()) marked_.push_back(&list);
    }
    for (CommandList* list : marked_) {
        const TimingRecord &timing = list->state.timing, &first = marked_.front()->state.timing;
        const bool isFirst = list == marked_.front(), isLast = list == marked_.back();
        if (timing.end != nullptr && first.end != nullptr) {
            WriteStart(*list, isFirst);
            WriteEnd(*list, isLast ? first.endSlot : 0);
        }
        AddChunks(timing, !isFirst && timing.end != nullptr);
    }
}

void MarkerReport::AddList(const CommandList& list) {
    const TimingRecord& timing = list.state.timing;
    lists_.push_back({list.runtimeHandle, timing.firstMarker, static_cast<u32>(timing.markers.size()),
                      timing.markers.data()});
}

void MarkerReport::AddChunks(const TimingRecord& timing, bool dropsStart) {
    constexpr u32 StartSlots = 2, StartBytes = 16;
    for (const TimingRecord::Chunk& chunk : timing.chunks) {
        *chunk.header = {.sequence = sequence_,
                         .slotCount = chunk.slotCount - (dropsStart ? StartSlots : 0),
                         .skipped = dropsStart ? StartBytes : 0};
        dropsStart = false;
        allocations_.push_back(chunk.allocation);
        chunks_.push_back(chunk.header);
        chunkSizes_.push_back(chunk.size);
    }
}

// Fills the fields that both kinds of submission share.
template <class Record>
void MarkerReport::Describe(Record& record) const {
    record.mode = mode_;
    record.sequence = sequence_;
    if (mode_ == OfAllLists) {
        record.firstMarkerOrListCount = static_cast<u32>(lists_.size());
        record.markersOrLists = lists_.data();
    } else {
        record.firstMarkerOrListCount = lists_[0].firstMarker;
        record.markerCount = lists_[0].count;
        record.markersOrLists = lists_[0].markers;
    }
}

void MarkerReport::AttachMarkersToLegacySubmission(ddi::SubmitArguments& batch) const {
    if (mode_ == None) return;
    Describe(batch.markers);
    batch.markers.allocationCount = static_cast<u32>(allocations_.size());
    batch.markers.allocations = allocations_.data();
}

void MarkerReport::AttachMarkersToHardwareSubmission(const Device& device, u64 hardwareQueue,
                                                     u64 progressValue) const {
    if (mode_ == None || !device.version.HasHardwareMarkers()) return;
    ddi::HardwareMarkerArguments record{.queue = hardwareQueue,
                                        .progressValue = progressValue,
                                        .chunkCount = static_cast<u32>(chunks_.size()),
                                        .chunks = chunks_.data(),
                                        .chunkSizes = chunkSizes_.data(),
                                        .precisionBits = 36};
    Describe(record);
    ThrowIfFailed(device.kernel->ReportHardwareMarkers(device.runtimeHandle, &record));
}

}  // namespace BRIVO
