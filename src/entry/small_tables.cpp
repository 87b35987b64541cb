#include "cmdlist/minor_calls.h"
#include "entry/device/device_options.h"
#include "entry/device/entry.h"
#include "entry/device/presentation.h"
#include "entry/device/protected_session.h"
#include "entry/slots.h"
#include "queue/entry.h"

namespace BRIVO {

namespace {

using enum OnFailure;

void QueueCallNotBuilt(CommandQueue&) {
    throw Exception(E_NOTIMPL);
}

// clang-format off
const EntryPoint Queue[] = {
    QueueEntry<ExecuteCommandLists>,
    nullptr,
    nullptr,
    QueueEntry<QueueCallNotBuilt>,  // UpdateTileMappings
    QueueEntry<QueueCallNotBuilt>,  // CopyTileMappings
    QueueEntry<InvalidateQueueOutputRecord>,
    QueueEntry<NoOpCommandQueueCall>,
};

const EntryPoint Presentation[21] = {
    nullptr,
    GetGammaCaps,
    SetDisplayMode,
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    CheckPresentDurationSupport,
};

const EntryPoint DeviceOptions[] = {
    Entry<NotForVideo, Return, EnumerateDeviceOptions>,
    Entry<NotForVideo, Return, QueryDeviceOptionSupport>,
    Entry<NotForVideo, Return, OnlyForVideo<void, u32, u32>>,  // SetDeviceOption
    Entry<NotForVideo, Return, SetDeviceOptionData>,
};

const EntryPoint ProtectedSessions[] = {
    CalcPrivateSize24,
    Entry<NotForVideo, Return, CreateProtectedSessionStub>,
    Entry<NotForVideo, Report, DestroyProtectedSessionStub>,
    Entry<NotForVideo, Drop, FillProtectedSessionSupportFlags>,
    RecordingEntry<EnsureCommandBufferSelectedWithFlags>,
    RecordingEntry<EnsureCommandBufferSelected>,
    Entry<NotForVideo, Drop, ProtectedSessionQueryStub>,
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
