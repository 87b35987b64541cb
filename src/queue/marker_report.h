#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// What the kernel-mode driver is told of the timestamps that a batch writes.
class MarkerReport {
  public:
    // Collects the markers for a batch of these lists. `first` is the first list with commands, and decides
    // whether anything is reported. Without `ofAllLists`, only the markers of `first` are reported.
    void GatherListMarkers(std::span<const HandleRecord* const> lists, const CommandList& first,
                           bool ofAllLists);

    void AttachMarkersToLegacySubmission(ddi::SubmitArguments& batch) const;
    void AttachMarkersToHardwareSubmission(const Device& device, u64 hardwareQueue, u64 progressValue) const;

    // One list's markers, as the kernel-mode driver gets them for a batch of several lists.
    struct ListMarkers {
        u64 runtimeList;
        u32 firstMarker;
        u32 count;
        const u32* markers;
    };

  private:
    enum Mode : u32 { None = 0, OfOneList = 1, OfAllLists = 3 };

    void GatherAllMarkers(std::span<const HandleRecord* const> lists);
    void AddList(const CommandList& list);
    void AddChunks(const TimingRecord& timing, bool dropsStart);
    template <class Record>
    void Describe(Record& record) const;

    Mode mode_ = None;
    u32 sequence_ = 0;
    std::vector<ListMarkers> lists_;
    std::vector<CommandList*> marked_;  // the lists that have markers; used only while these are collected
    std::vector<u32> allocations_;
    std::vector<const void*> chunks_;
    std::vector<u32> chunkSizes_;
};

}  // namespace BRIVO
