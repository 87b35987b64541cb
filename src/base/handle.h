#pragma once

#include <utility>

#include "base/failure.h"

namespace BRIVO {

// The form of every handle that the driver gives the runtime: memory of the runtime's, the object's address
// in it.
struct HandleRecord {
    void* object;
    u64 reserved[2];
};
static_assert(sizeof(HandleRecord) == 24);

// The object behind a handle. A null handle and an empty record are both refused.
template <class T>
T& ObjectFromHandle(const HandleRecord* handle, SourcePlace place = SourcePlace::Here()) {
    return *static_cast<T*>(Require(Require(handle, place)->object, place));
}

// Null where the creation of the object has failed, and without a handle.
template <class T>
T* ObjectIfCreated(const HandleRecord* handle) {
    return handle != nullptr ? static_cast<T*>(handle->object) : nullptr;
}
// Null only without a handle: that of an object whose creation has failed is refused.
template <class T>
T* ObjectIfNamed(const HandleRecord* handle, SourcePlace place = SourcePlace::Here()) {
    return handle != nullptr ? &ObjectFromHandle<T>(handle, place) : nullptr;
}

// Makes the object behind `record`. The record names it only when it is whole, and stays empty on a failure.
// An object that needs its own record takes it as an argument.
template <class T, class... Arguments>
T& CreateThroughRecord(HandleRecord* record, Arguments&&... arguments) {
    *Require(record) = {};
    T* object = new T(std::forward<Arguments>(arguments)...);
    record->object = object;
    return *object;
}

// Destroys the object, if there is one, then empties the record: until then the handle is good.
template <class T>
void DestroyThroughRecord(HandleRecord* record) {
    delete static_cast<T*>(Require(record)->object);
    record->object = nullptr;
}

}  // namespace BRIVO
