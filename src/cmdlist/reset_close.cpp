#include "cmdlist/reset_close.h"

namespace BRIVO {

namespace {

// A list's first recording keeps what was said when the list was created.
template <class Arguments>
void Reset(CommandList& list, CommandAllocator& allocator, const Arguments& arguments) {
    if (list.HasBeenOpen()) {
        list.identifier = arguments.identifier;
        list.markerTracking = arguments.markerTracking;
    }
    list.Reset(allocator);
}

}  // namespace

void ResetCommandList(CommandList& list, const ddi::ResetCommandListArguments* arguments) {
    const CommandPool& pool = ObjectFromHandle<CommandPool>(Require(arguments)->pool);
    Reset(list, *Require(pool.allocator), *arguments);
}

void ResetCommandListWithAllocator(CommandList& list, const ddi::OlderResetCommandListArguments* arguments) {
    Reset(list, ObjectFromHandle<CommandAllocator>(Require(arguments)->allocator), *arguments);
}

void CloseCommandList(CommandList& list) {
    list.Close();
}

}  // namespace BRIVO
