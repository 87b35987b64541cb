#pragma once

#include <utility>

#include "base/failure.h"

namespace BRIVO {

// What every handle points to. The driver stores the address of the object in it. The runtime provides the
// memory, except for adapters.
struct HandleRecord {
    void* object;
    u64 reserved[2];
};
static_assert(sizeof(HandleRecord) == 24);

// Returns the object behind a handle. Throws if the handle is null or its record is empty.
template <class T>
T& ObjectFromHandle(const HandleRecord* handle, SourcePlace place = SourcePlace::Here()) {
    return *static_cast<T*>(Require(Require(handle, place)->object, place));
}

// Returns null for a null handle, and if the creation of the object has failed.
template <class T>
T* ObjectIfCreated(const HandleRecord* handle) {
    return handle != nullptr ? static_cast<T*>(handle->object) : nullptr;
}
// Returns null only for a null handle. Throws if the creation of the object has failed.
template <class T>
T* ObjectIfNamed(const HandleRecord* handle, SourcePlace place = SourcePlace::Here()) {
    return handle != nullptr ? &ObjectFromHandle<T>(handle, place) : nullptr;
}

// Creates an object and stores its address in `record`. The record is empty until the constructor has
// succeeded. If the constructor needs the record, pass it as an argument.
template <class T, class... Arguments>
T& CreateThroughRecord(HandleRecord* record, Arguments&&... arguments) {
    *Require(record) = {};
    T* object = new T(std::forward<Arguments>(arguments)...);
    record->object = object;
    return *object;
}

// Destroys the object, if there is one, then empties the record: the destructor can still use the handle.
template <class T>
void DestroyThroughRecord(HandleRecord* record) {
    delete static_cast<T*>(Require(record)->object);
    record->object = nullptr;
}

}  // namespace BRIVO
