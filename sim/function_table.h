#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <vector>

#include "base/handle.h"
#include "sim/allocations.h"

namespace sim {

// One of the driver's functions. While it runs, the thread counts as being inside the driver.
template <class Function>
struct DriverEntry {
    Function* function;

    template <class... Arguments>
    auto operator()(Arguments&&... arguments) const {
        const InsideDriver inside;
        return function(std::forward<Arguments>(arguments)...);
    }
    explicit operator bool() const { return function != nullptr; }
};

// A function table as the driver filled it. To call entries by name, use Device, CommandList or CommandQueue.
class FunctionTable {
  public:
    explicit FunctionTable(std::size_t size = 0) : slots_(size / sizeof(void*)) {}

    void* Data() { return slots_.data(); }
    std::size_t Size() const { return slots_.size() * sizeof(void*); }
    void* At(std::size_t slot) const { return slots_.at(slot); }
    template <class Function>
    DriverEntry<Function> Entry(std::size_t slot) const {
        return {reinterpret_cast<Function*>(At(slot))};
    }

  private:
    std::vector<void*> slots_;
};

// Private memory that the runtime keeps for an object of the driver; its address is the object's handle. If
// the driver writes past its end, the program ends when the memory is freed.
class PrivateMemory {
  public:
    explicit PrivateMemory(std::size_t size = sizeof(BRIVO::HandleRecord));
    BRIVO::HandleRecord* Handle() const { return reinterpret_cast<BRIVO::HandleRecord*>(bytes_.get()); }

  private:
    struct Free {
        std::size_t size;
        void operator()(u8* memory) const;
    };
    std::unique_ptr<u8, Free> bytes_;
};

}  // namespace sim
