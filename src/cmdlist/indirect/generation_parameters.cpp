#include "cmdlist/indirect/generation_parameters.h"

#include "gpu/compute_state.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

using RunTime = RunTimeParameters;

class StageDescriber {
  public:
    StageDescriber(CommandList& list, const CommandSignature& signature, RunTime& parameters)
        : draws_(list.state.draws),
          arguments_(list.state.ArgumentsOf(PipelineKind::Graphics).Values()),
          signature_(signature),
          parameters_(parameters) {}

    void Describe(Stage stage) const {
        const u32 i = static_cast<u32>(stage);
        const StageConstants& constants = draws_.pipeline->ConstantsOf(stage);
        DescribeBuffer2(i, constants);
        DescribeBuffer3(i, constants.buffer3);
        parameters_.g_ConstantBuffer_1_ReadLength[i] =
            RunTime::SecondLength.Encode(signature_.rootArgumentSize / RegisterBytes);
        parameters_.g_ConstantBuffer_2_3_ReadLength[i] =
            RunTime::FirstLength.Encode(parameters_.g_IRTL_ReadLength[i]) |
            RunTime::SecondLength.Encode(parameters_.g_PushRootView_ReadLength[i]);
    }

  private:
    bool IsPushed(const StageConstants::RootBuffer& view) const {
        return view.registers != 0 && view.rootOffset + sizeof(u64) <= arguments_.size();
    }
    u64 InheritedAddress(const StageConstants::RootBuffer& view) const {
        return base::Load<u64>(arguments_.data(), view.rootOffset);
    }

    // As in a direct draw, a root view takes the place of the stage's block.
    void DescribeBuffer2(u32 stage, const StageConstants& constants) const {
        const auto push = [&](u64 registers, u64 address) {
            parameters_.g_IRTL_ReadLength[stage] = static_cast<u32>(registers);
            parameters_.g_IRTLBufferAddress[stage] = base::CanonicalAddress(address);
        };
        if (!constants.block.empty())
            push(constants.block.size() / RegisterBytes, draws_.bindings.blocks[stage]);

        const StageConstants::RootBuffer& view = constants.buffer2;
        if (!IsPushed(view)) return;
        if (const u32 patch = signature_.LookupRootPatchIndex(view.rootOffset); patch != RunTime::NoPatch) {
            push(view.registers | RunTime::InlineViewPatch.Encode(patch + 1), view.offset);
        } else if (const u64 address = InheritedAddress(view); address != 0) {
            push(view.registers, (address + view.offset) & ~u64{RegisterBytes - 1});
        }
    }

    void DescribeBuffer3(u32 stage, const StageConstants::RootBuffer& view) const {
        if (!IsPushed(view)) return;
        parameters_.g_PushRootView_PatchIndex[stage] = signature_.LookupRootPatchIndex(view.rootOffset);
        parameters_.g_PushRootView_ReadLength[stage] = view.registers;
        parameters_.g_PushRootView_ViewOffset[stage] = view.offset;
        parameters_.g_PushRootView_Inherited[stage] = InheritedAddress(view);
    }

    const DrawState& draws_;
    const std::span<const u8> arguments_;
    const CommandSignature& signature_;
    RunTime& parameters_;
};

}  // namespace

RunTimeParameters DescribeGeneratedDraws(CommandList& list, const CommandSignature& signature,
                                         u64 rootTables) {
    RunTime parameters{};
    parameters.g_RootTableBufferAddress = base::CanonicalAddress(rootTables);
    if (list.device.switches.constantsNeedBindingTableCommand)
        parameters.g_SendPushConstantsFtomBTP_Offset = list.state.draws.targets.bindingTable;
    const GraphicsPipelineState& pipeline = *list.state.draws.pipeline;
    const StageDescriber describer(list, signature, parameters);
    for (const Stage stage : Stages) {
        if (pipeline.Has(stage) && !pipeline.ConstantsOf(stage).readsThroughBindingTable)
            describer.Describe(stage);
    }
    return parameters;
}

RunTimeParameters DescribeGeneratedDispatches(const CmdComputeWalker& walker, u64 rootTables) {
    using Walker = CmdComputeWalker;
    RunTime parameters{};
    parameters.g_RootTableBufferAddress = IndirectDataOf(walker, rootTables);
    parameters.g_RootTableBufferStride = walker.Get(Walker::IndirectDataSize);
    parameters.g_WalkerIndirectDataLength = walker.dwords[Walker::IndirectDataSize.dword];
    parameters.g_WalkerSIMD = walker.dwords[Walker::SimdCode.dword];
    parameters.g_WalkerRight = walker.Get(Walker::LanesOfOtherThreads);
    parameters.g_WalkerBottom = walker.Get(Walker::LanesOfLastThread);
    return parameters;
}

}  // namespace BRIVO
