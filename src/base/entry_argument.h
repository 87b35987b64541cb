#pragma once

#include "base/handle.h"

namespace BRIVO {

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

// How an entry passes an argument on to the function that does its work. Handles become objects: a reference
// if the object is required, OrNull if it is optional. Everything else is passed unchanged.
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
    static Object* Resolve(Passed handle) { return ObjectIfCreated<Object>(handle); }
};

}  // namespace BRIVO
