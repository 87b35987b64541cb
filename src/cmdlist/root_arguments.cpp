#include "cmdlist/root_argument_entries.h"

#include <algorithm>

#include "core/adapter.h"

namespace BRIVO {

void RootArguments::StartWith(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty) {
    // Should memory run out, arguments of the new signature must not go where those of the old one lie.
    signature_ = nullptr;
    values_ = {};
    const u32 size = signature.ArgumentBytes();
    values_ = {memory.Reserve(size, 32).cpu, size};
    std::ranges::fill(values_, u8{0});
    signature_ = &signature;
    dirty.Set(flag_);
}

void SetRootSignature(CommandList& list, RootArguments& arguments, const RootSignature& signature) {
    arguments.Bind(signature, list.memory.rootValues, list.state.dirty);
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

void SetRootTable(CommandList& list, RootArguments& arguments, u32 parameter, u64 firstDescriptor) {
    const RootSignature* signature = arguments.Signature();
    const auto* encoding = signature != nullptr ? signature->ArgumentOf(parameter).tableEncoding : nullptr;
    if (encoding == nullptr) return;
    const u32 value =
        list.device.adapter.compiler.CallCompilerEntry<&ShaderCompilerEntryTable::QueryRootLayoutOffset>(
            static_cast<u32>(firstDescriptor), encoding);
    base::Store<u32>(arguments.Change(parameter, list.state.dirty), 0, value);
}

void ClearRootArguments(CommandList& list) {
    for (RootArguments& arguments : list.state.rootArguments)
        arguments.Clear(list.memory.rootValues, list.state.dirty);
}

}  // namespace BRIVO
