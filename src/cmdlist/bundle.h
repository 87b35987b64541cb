#pragma once

#include <memory_resource>

#include "cmdlist/command_list.h"

namespace BRIVO {

// A recorded call of a command list's entry. `replay` repeats it on a command list.
struct BundleCall {
    using Replay = void(const BundleCall& call, HandleRecord* list);
    Replay* replay;
    BundleCall* next = nullptr;
};

// A recording of calls that command lists replay. The calls are kept as they came, with copies of the arrays
// that they point to.
class Bundle : public ListObject {
  public:
    explicit Bundle(const ListObject& object) : ListObject(object) {}

    void ClearBundleCalls();
    // Memory that lives until the bundle is cleared.
    void* Allocate(std::size_t size, std::size_t alignment) { return memory_.allocate(size, alignment); }
    void Append(BundleCall& call);
    void ReplayOn(HandleRecord* list) const;

  private:
    std::pmr::monotonic_buffer_resource memory_;
    BundleCall* first_ = nullptr;
    BundleCall** end_ = &first_;
};

void ResetBundle(Bundle& bundle, const void* arguments);
void CloseBundle(Bundle& bundle);
void ExecuteBundle(CommandList& list, const HandleRecord* handle);

}  // namespace BRIVO
