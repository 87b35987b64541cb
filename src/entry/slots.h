#pragma once

#include <span>

#include "ddi/adapter.h"

// The function tables that the runtime gets, as rows: each slot with its newest entry and the older forms for
// earlier interfaces. `ddi_tables.cpp` fills the tables of all versions from them.

namespace BRIVO {

// A function pointer as it is stored in the tables.
struct EntryPoint {
    void* function = nullptr;

    constexpr EntryPoint(std::nullptr_t = nullptr) {}
    template <class Result, class... Arguments>
    EntryPoint(Result (*entry)(Arguments...)) : function(reinterpret_cast<void*>(entry)) {}
};

// The last version that uses an older form: an interface with all its builds, or only with those up to
// `build`.
struct LastVersion {
    u32 interface = 0;
    u32 build = ddi::DdiVersion::LastBuild;

    constexpr LastVersion() = default;
    constexpr LastVersion(u32 ofInterface, u32 ofBuild = ddi::DdiVersion::LastBuild)
        : interface(ofInterface), build(ofBuild) {}
    constexpr bool Covers(ddi::DdiVersion version) const {
        return version.Interface() < interface ||
               (version.Interface() == interface && version.Build() <= build);
    }
};

struct OlderForm {
    LastVersion last;
    EntryPoint entry;
};

// The oldest form comes first.
struct OlderForms {
    OlderForm forms[4];

    OlderForms(OlderForm first = {}, OlderForm second = {}, OlderForm third = {}, OlderForm fourth = {})
        : forms{first, second, third, fourth} {}
};

// A row of a table. A row with only a number is an empty slot.
template <class Entries>
struct SlotRow {
    std::size_t number;     // a test checks it against the row's place
    const char* name = "";  // the runtime's if it starts with "pfn", else the driver's own
    Entries newest = {};
    OlderForms older = {};
};

// One call in the table of command lists and in that of bundles. Only the direct entry has older forms.
struct ListEntries {
    EntryPoint direct;
    EntryPoint bundle = {};  // empty if bundles cannot record the call
};

using Slot = SlotRow<EntryPoint>;

// A form of an entry, and the last version that uses it.
template <class Entry>
struct Until {
    LastVersion last;
    Entry entry;
};

// Returns the function of an entry for a slot. Some entries have a function of their own for each slot.
template <std::size_t Number, class Entry>
EntryPoint PointIn(Entry entry) {
    if constexpr (requires { Entry::template In<Number>; }) {
        return Entry::template In<Number>;
    } else {
        return entry;
    }
}

// Makes a row. If an entry has a function of its own for each slot, the row gets the one for `Number`.
template <std::size_t Number, class Newest, class... Older>
Slot Row(const char* name, Newest newest, Until<Older>... older) {
    return {Number, name, PointIn<Number>(newest), {OlderForm{older.last, PointIn<Number>(older.entry)}...}};
}

using CommandListSlot = SlotRow<ListEntries>;

// The rows are in the slot order of the newest interface. Earlier interfaces have only the first ones.
extern const std::span<const Slot> DeviceCoreSlots;
extern const std::span<const CommandListSlot> CommandListSlots;

// Entries that only interface 0xC0002 has, between slots 56 and 57.
inline constexpr std::size_t FirstCachedBlobSlot = 57;
extern const std::span<const Slot> CachedBlobSlots;

// The tables without older forms.
extern const std::span<const Slot> QueueSlots;
extern const std::span<const Slot> PresentationSlots;
extern const std::span<const Slot> ExtendedFeatureSlots;
extern const std::span<const Slot> PassExperimentSlots;
extern const std::span<const Slot> RenderPassSlots;

}  // namespace BRIVO
