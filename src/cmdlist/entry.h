#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Tells the runtime of a failure in a list or bundle; silent when there is none to tell of.
[[gnu::cold]] void ReportCommandListError(const HandleRecord* list, HRESULT result) noexcept;

// An object whose handle may be null.
template <class Object>
class OrNull {
  public:
    OrNull(Object* object) : object_(object) {}
    operator Object*() const { return object_; }
    Object* operator->() const { return object_; }

  private:
    Object* object_;
};

// How an argument reaches the function that does an entry's own work. Objects come as handles: the function
// takes a reference where there must be one, and OrNull where not. All else is passed as it is.
template <class Parameter>
struct EntryArgument {
    using Passed = Parameter;
    static Parameter Resolve(Passed argument) { return argument; }
};
template <class Object>
struct EntryArgument<Object&> {
    using Passed = const HandleRecord*;
    static Object& Resolve(Passed handle) { return ObjectFromHandle<Object>(handle); }
};
template <class Object>
struct EntryArgument<OrNull<Object>> {
    using Passed = const HandleRecord*;
    static Object* Resolve(Passed handle) {
        return handle != nullptr ? static_cast<Object*>(handle->object) : nullptr;
    }
};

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
// Bundles have handles of the same kind; here they are refused.
inline CommandList& ListFromHandle(const HandleRecord* handle) {
    ListObject& object = ObjectFromHandle<ListObject>(handle);
    if (object.type != ddi::CommandListType::Commands) throw Exception(E_INVALIDARG);
    return static_cast<CommandList&>(object);
}
inline CommandList& OpenListFromHandle(const HandleRecord* handle) {
    CommandList& list = ListFromHandle(handle);
    if (!list.IsOpen()) throw Exception(E_INVALIDARG);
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
