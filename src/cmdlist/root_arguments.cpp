#include "cmdlist/root_argument_entries.h"

#include <algorithm>

#include "core/adapter.h"

namespace BRIVO {

void RootArguments::StartWith(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty) {
    // Unbinds first: if memory runs out below, arguments for the new signature must not be written into the
    // old one's memory.
    Unbind(dirty);
    const u32 size = signature.ArgumentBytes();
    u8* const both = memory.Reserve(2 * size, 32).cpu;
    std::fill_n(both, 2 * size, u8{0});
    values_ = {both, size};
    tables_ = both + size;
    signature_ = &signature;
}

void SetRootSignature(CommandList& list, RootArguments& arguments, OrNull<const RootSignature> signature) {
    if (signature == nullptr) return arguments.Unbind(list.state.dirty);
    arguments.Bind(*signature, list.memory.rootValues, list.state.dirty);
}

void SetRootConstant(CommandList& list, RootArguments& arguments, u32 parameter, u32 value, u32 offset) {
    if (u8* argument = arguments.Change(parameter, list.state.dirty))
        base::Store<u32>(argument, offset * sizeof(u32), value);
}

void SetRootConstants(CommandList& list, RootArguments& arguments, u32 parameter, u32 count,
                      const u32* values, u32 offset) {
    Require(values);
    if (u8* argument = arguments.Change(parameter, list.state.dirty))
        std::memcpy(argument + offset * sizeof(u32), values, count * sizeof(u32));
}

void SetRootView(CommandList& list, RootArguments& arguments, u32 parameter, u64 address) {
    if (u8* argument = arguments.Change(parameter, list.state.dirty))
        base::Store<u64>(argument, 0, base::CanonicalAddress(address));
}

void WriteDescriptorTableRootArgument(CommandList& list, RootArguments& arguments, u32 parameter,
                                      u64 firstDescriptor) {
    const RootSignature* signature = arguments.Signature();
    const auto* encoding = signature != nullptr ? signature->ArgumentOf(parameter).tableEncoding : nullptr;
    if (encoding == nullptr) return;
    const u32 value =
        list.device.adapter.compiler.CallCompilerEntry<&ShaderCompilerEntryTable::QueryRootLayoutOffset>(
            static_cast<u32>(firstDescriptor), encoding);
    arguments.SetTable(parameter, static_cast<u32>(firstDescriptor), value, list.state.dirty);
}

void ClearRootArguments(CommandList& list) {
    for (RootArguments& arguments : list.state.rootArguments)
        arguments.Clear(list.memory.rootValues, list.state.dirty);
}

}  // namespace BRIVO
