#include "cmdlist/minor_calls.h"
#include "entry/device/device_options.h"
#include "entry/device/entry.h"
#include "entry/device/presentation.h"
#include "entry/device/protected_session.h"
#include "entry/slots.h"
#include "queue/entry.h"
#include "queue/tile_mappings.h"

namespace BRIVO {

namespace {

using enum OnFailure;

// clang-format off
const Slot QueueRows[] = {
    {0, "pfnExecuteCommandLists", QueueEntry<ExecuteCommandLists>},
    {1}, {2},
    {3, "pfnUpdateTileMappings", QueueEntry<UpdateTileMappings>},
    {4, "pfnCopyTileMappings", QueueEntry<CopyTileMappings>},
    {5, "InvalidateQueueOutputRecord", QueueEntry<InvalidateQueueOutputRecord>},
    {6, "NoOpCommandQueueCall", QueueEntry<NoOpCommandQueueCall>},
};

const Slot PresentationRows[] = {
    {0},
    {1, "pfnGetGammaCaps", GetGammaCaps},
    {2, "pfnSetDisplayMode", SetDisplayMode},
    {3}, {4}, {5}, {6}, {7}, {8}, {9}, {10}, {11}, {12}, {13}, {14}, {15}, {16},
    {17, "pfnCheckPresentDurationSupport", CheckPresentDurationSupport},
    {18}, {19}, {20},
};

const Slot ExtendedFeatureRows[] = {  // once called device options
    {0, "EnumerateDeviceOptions", OwnEntry<Return, EnumerateDeviceOptions>},
    {1, "QueryDeviceOptionSupport", OwnEntry<Return, QueryDeviceOptionSupport>},
    {2, "SetDeviceOption", OwnEntry<Return, SetDeviceOption>},
    {3, "SetDeviceOptionData", OwnEntry<Return, SetDeviceOptionData>},
};

const Slot PassExperimentRows[] = {  // once called protected sessions
    {0, "CalcPrivateProtectedSessionSize", OwnEntry<Report, OwnPrivateSize>},
    {1, "CreateProtectedSessionStub", OwnEntry<Return, CreateProtectedSessionStub>},
    {2, "DestroyProtectedSessionStub", OwnEntry<Report, Destroy<ProtectedSession>>},
    {3, "FillProtectedSessionSupportFlags", OwnEntry<Drop, FillProtectedSessionSupportFlags>},
    {4, "EnsureCommandBufferSelectedWithFlags", ListObjectEntry<EnsureCommandBufferSelectedWithFlags>},
    {5, "EnsureCommandBufferSelected", ListObjectEntry<EnsureCommandBufferSelected>},
    {6, "ProtectedSessionQueryStub", OwnEntry<Drop, ProtectedSessionQueryStub>},
};

const Slot RenderPassRows[] = {
    {0, "NoOpTable20Entry0", ListObjectEntry<CheckHandleOnly>},
    {1, "NoOpTable20Entry1", ListObjectEntry<CheckHandleOnly>},
};
// clang-format on

}  // namespace

const std::span<const Slot> QueueSlots = QueueRows;
const std::span<const Slot> PresentationSlots = PresentationRows;
const std::span<const Slot> ExtendedFeatureSlots = ExtendedFeatureRows;
const std::span<const Slot> PassExperimentSlots = PassExperimentRows;
const std::span<const Slot> RenderPassSlots = RenderPassRows;

}  // namespace BRIVO
