#pragma once

#include "base/entry_argument.h"
#include "cmdlist/command_list.h"
#include "cmdlist/transfer/barriers.h"

namespace BRIVO {

// Reports a failure in a list or bundle: to the post-processing pass that made the call, or else to the
// runtime if the handle has an object.
[[gnu::cold]] void ReportCommandListError(const HandleRecord* list, HRESULT result) noexcept;

template <class Function>
struct ObjectCall;

// The entry that the runtime calls with an object's handle, made from `void Work(Object&, arguments...)`.
template <class Object, class... Parameters>
struct ObjectCall<void (*)(Object&, Parameters...)> {
    template <auto Work, auto Find, auto Report>
    static void Run(HandleRecord* handle, typename EntryArgument<Parameters>::Passed... arguments) noexcept {
        try {
            Work(Find(handle), EntryArgument<Parameters>::Resolve(arguments)...);
        } catch (...) {
            Report(handle, ResultOfCurrentException());
        }
    }
};

template <auto Work, auto Find, auto Report>
inline constexpr auto ObjectEntry = &ObjectCall<decltype(Work)>::template Run<Work, Find, Report>;

inline ListObject& ListObjectFromHandle(const HandleRecord* handle) {
    return ObjectFromHandle<ListObject>(handle);
}
// Throws E_INVALIDARG for bundles, which have handles of the same kind.
inline CommandList& ListFromHandle(const HandleRecord* handle) {
    ListObject& object = ObjectFromHandle<ListObject>(handle);
    if (object.type != ddi::CommandListType::Commands) throw Exception(E_INVALIDARG);
    return static_cast<CommandList&>(object);
}
inline CommandList& OpenListFromHandle(const HandleRecord* handle) {
    CommandList& list = ListFromHandle(handle);
    if (!list.IsOpen()) throw Exception(E_INVALIDARG);
    FlushPendingBarriers(list);
    return list;
}

// An entry that takes lists and bundles alike.
template <auto Work>
inline constexpr auto ListObjectEntry = ObjectEntry<Work, ListObjectFromHandle, ReportCommandListError>;

// An entry that takes lists in any state.
template <auto Work>
inline constexpr auto CommandListEntry = ObjectEntry<Work, ListFromHandle, ReportCommandListError>;

// An entry that records into a list.
template <auto Work>
inline constexpr auto RecordingEntry = ObjectEntry<Work, OpenListFromHandle, ReportCommandListError>;

}  // namespace BRIVO
