#include <utility>

#include "ddi/resources.h"
#include "sim/modules/video_control.h"

// The stand-in video module: counts the calls that the driver passes on.

namespace sim {

namespace {

VideoControl control;

// A meta-command whose creation fails is destroyed within that call.
bool IsCallOf(u32 called, std::size_t slot) {
    constexpr u32 CreateMetaCommand = 102, DestroyMetaCommand = 103;
    return called == CalledSlot::None || called == slot ||
           (called == CreateMetaCommand && slot == DestroyMetaCommand);
}

template <std::size_t Slot>
auto CountCall() {
    ++control.calls[Slot];
    if (control.calledSlot != nullptr && !IsCallOf(control.calledSlot(), Slot)) ++control.strayCalls;
    if (control.throws) throw std::runtime_error("a fault of the video module");
    constexpr bool AnswersTwoSizes = Slot == 59 || Slot == 64;  // of a heap and of its resource
    if constexpr (AnswersTwoSizes) {
        return ddi::HeapAndResourceSizes{control.answer, control.answer};
    } else {
        return control.answer.load();
    }
}

constexpr std::size_t SerializeLibrarySlot = 90;

u64 SerializeLibrary(void*, void*, void* destination) {
    control.libraryDestination = destination;
    return CountCall<SerializeLibrarySlot>();
}

template <std::size_t... Slots>
void FillDeviceCore(void** table, std::size_t count, std::index_sequence<Slots...>) {
    void* const entries[] = {reinterpret_cast<void*>(CountCall<Slots>)...};
    std::fill_n(table, count, entries[0]);  // the driver must not call any entry before the table is complete
    if (control.whileFilling) control.whileFilling();
    std::copy_n(entries, count, table);
    if (count > SerializeLibrarySlot) table[SerializeLibrarySlot] = reinterpret_cast<void*>(SerializeLibrary);
}

HRESULT FillTable(ddi::HandleRecord*, u32 type, void* table, std::size_t size, u32, u64) {
    if (type != ddi::DeviceCoreTableType)
        return control.fillTable ? control.fillTable(type, table, size) : S_OK;
    control.deviceCoreSize = size;
    FillDeviceCore(static_cast<void**>(table), size / sizeof(void*),
                   std::make_index_sequence<VideoControl::Slots>());
    return S_OK;
}

}  // namespace

}  // namespace sim

extern "C" [[gnu::visibility("default")]] void OpenDxva12(siblings::VideoEntries* entries, u64 ddiVersion) {
    sim::control.ddiVersion = ddiVersion;
    entries->FillDdiTable = sim::FillTable;
}

extern "C" [[gnu::visibility("default")]] sim::VideoControl* GetVideoControl() {
    return &sim::control;
}
