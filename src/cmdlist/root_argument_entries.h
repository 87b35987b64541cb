#pragma once

#include "cmdlist/entry.h"

namespace BRIVO {

void SetRootSignature(CommandList& list, RootArguments& arguments, OrNull<const RootSignature> signature);
void SetRootConstant(CommandList& list, RootArguments& arguments, u32 parameter, u32 value, u32 offset);
void SetRootConstants(CommandList& list, RootArguments& arguments, u32 parameter, u32 count,
                      const u32* values, u32 offset);
void SetRootView(CommandList& list, RootArguments& arguments, u32 parameter, u64 address);
void WriteDescriptorTableRootArgument(CommandList& list, RootArguments& arguments, u32 parameter,
                                      u64 firstDescriptor);
void ClearRootArguments(CommandList& list);

// The functions above that take `RootArguments` become entries for graphics or for compute, for example
// `RecordingEntry<ForCompute<SetRootView>>`.
template <class Function>
struct RootArgumentCall;
template <class... Arguments>
struct RootArgumentCall<void (*)(CommandList&, RootArguments&, Arguments...)> {
    template <auto Work, PipelineKind Kind>
    static void Run(CommandList& list, Arguments... arguments) {
        Work(list, list.state.ArgumentsOf(Kind), arguments...);
    }
};
template <auto Work>
inline constexpr auto ForGraphics =
    &RootArgumentCall<decltype(Work)>::template Run<Work, PipelineKind::Graphics>;
template <auto Work>
inline constexpr auto ForCompute =
    &RootArgumentCall<decltype(Work)>::template Run<Work, PipelineKind::Compute>;

}  // namespace BRIVO
