#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Tells the runtime of a failure in a list; silent when there is no list to tell of.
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

// Turns `void Work(Object&, arguments...)` into the entry that the runtime calls with the object's handle.
template <class Object, auto Report, auto Work>
struct ObjectEntry;

template <class Object, auto Report, class... Parameters, void (*Work)(Object&, Parameters...)>
struct ObjectEntry<Object, Report, Work> {
    static void Call(HandleRecord* handle, typename EntryArgument<Parameters>::Passed... arguments) noexcept {
        try {
            Work(ObjectFromHandle<Object>(handle), EntryArgument<Parameters>::Resolve(arguments)...);
        } catch (...) {
            Report(handle, ResultOfCurrentException());
        }
    }
};

template <auto Work>
using CommandListEntry = ObjectEntry<CommandList, ReportCommandListError, Work>;

}  // namespace BRIVO
