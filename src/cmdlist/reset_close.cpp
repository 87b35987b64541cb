#include "cmdlist/reset_close.h"

namespace BRIVO {

namespace {

template <class Arguments>
void SetIdentifierAndFlags(CommandList& list, const Arguments& arguments) {
    list.identifier = arguments.identifier;
    list.listFlags = arguments.listFlags;
}

}  // namespace

void ResetCommandList(CommandList& list, const ddi::ResetCommandListArguments* arguments) {
    const CommandPool& pool = ObjectFromHandle<CommandPool>(Require(arguments)->pool);
    CommandAllocator& allocator = *Require(pool.allocator);
    // The first recording keeps the identifier and flags that the list was created with.
    if (list.HasBeenOpen()) SetIdentifierAndFlags(list, *arguments);
    list.Reset(allocator);
}

void ResetCommandList_v2(CommandList& list, const ddi::OlderResetCommandListArguments* arguments) {
    CommandAllocator& allocator = ObjectFromHandle<CommandAllocator>(Require(arguments)->allocator);
    SetIdentifierAndFlags(list, *arguments);
    list.Reset(allocator);
}

void CloseCommandList(CommandList& list) {
    list.Close();
}

}  // namespace BRIVO
