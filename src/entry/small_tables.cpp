#include "cmdlist/entry.h"
#include "cmdlist/minor_calls.h"
#include "entry/slots.h"

namespace BRIVO {

namespace {

constexpr auto NotBuilt = DeviceEntryNotBuilt;
constexpr auto ListNotBuilt = CommandListEntryNotBuilt;

// clang-format off
const EntryPoint Queue[] = {
    ListNotBuilt,  // ExecuteCommandLists
    nullptr,
    nullptr,
    ListNotBuilt,  // UpdateTileMappings
    ListNotBuilt,  // CopyTileMappings
    ListNotBuilt,  // InvalidateQueueOutputRecord
    ListNotBuilt,  // NoOpCommandQueueCall
};

const EntryPoint Presentation[21] = {
    nullptr,
    NotBuilt,  // GetGammaCaps
    NotBuilt,  // SetDisplayMode
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    NotBuilt,  // CheckPresentDurationSupport
};

const EntryPoint DeviceOptions[] = {
    NotBuilt,  // EnumerateDeviceOptions
    NotBuilt,  // QueryDeviceOptionSupport
    NotBuilt,  // SetDeviceOption
    NotBuilt,  // SetDeviceOptionData
};

const EntryPoint ProtectedSessions[] = {
    NotBuilt,      // CalcPrivateSize24
    NotBuilt,      // CreateProtectedSessionStub
    NotBuilt,      // DestroyProtectedSessionStub
    NotBuilt,      // FillProtectedSessionSupportFlags
    RecordingEntry<EnsureCommandBufferSelectedWithFlags>,
    RecordingEntry<EnsureCommandBufferSelected>,
    NotBuilt,      // ProtectedSessionQueryStub
};

const EntryPoint CommandListExtras[] = {
    CommandListEntry<IgnoreCall>,
    CommandListEntry<IgnoreCall>,
};
// clang-format on

}  // namespace

const std::span<const EntryPoint> QueueSlots = Queue;
const std::span<const EntryPoint> PresentationSlots = Presentation;
const std::span<const EntryPoint> DeviceOptionSlots = DeviceOptions;
const std::span<const EntryPoint> ProtectedSessionSlots = ProtectedSessions;
const std::span<const EntryPoint> CommandListExtraSlots = CommandListExtras;

}  // namespace BRIVO
