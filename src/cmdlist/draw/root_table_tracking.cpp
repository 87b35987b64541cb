#include "cmdlist/draw/root_table_tracking.h"

#include <map>

#include "cmdlist/root_argument_entries.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

class RootTableTracker {
  public:
    void Remember(const RootSignature& signature, u32 parameter, const GraphicsPipelineState& pipeline,
                  u32 table) {
        tables_[KeyOf(signature, parameter, nullptr)] = table;
        if (const GraphicsShader* shader = ShaderReading(signature, parameter, pipeline))
            tables_[KeyOf(signature, parameter, shader)] = table;
    }

    std::optional<u32> Find(const RootSignature& signature, u32 parameter,
                            const GraphicsPipelineState& pipeline) const {
        const auto found =
            tables_.find(KeyOf(signature, parameter, ShaderReading(signature, parameter, pipeline)));
        return found != tables_.end() ? std::optional(found->second) : std::nullopt;
    }

  private:
    // A root parameter, and either a shader or a root signature's identity.
    using Key = std::tuple<u32, const GraphicsShader*, u64>;

    static Key KeyOf(const RootSignature& signature, u32 parameter, const GraphicsShader* shader) {
        return {parameter, shader, shader != nullptr ? 0 : signature.Identity()};
    }

    // Null if all stages see the parameter, or only a stage that the pipeline state does not have.
    static const GraphicsShader* ShaderReading(const RootSignature& signature, u32 parameter,
                                               const GraphicsPipelineState& pipeline) {
        const PipelineCreateArgs& arguments = pipeline.arguments;
        const GraphicsShader* const byVisibility[] = {nullptr,
                                                      arguments.vertexShader,
                                                      arguments.hullShader,
                                                      arguments.domainShader,
                                                      arguments.geometryShader,
                                                      arguments.pixelShader};
        const u32 visibility = signature.Parameters()[parameter].visibility;
        return visibility < std::size(byVisibility) ? byVisibility[visibility] : nullptr;
    }

    std::map<Key, u32> tables_;
};

namespace {

[[gnu::cold, gnu::noinline]] void RememberTable(CommandList& list, u32 parameter, u32 table) {
    const RootSignature* signature = list.state.ArgumentsOf(PipelineKind::Graphics).Signature();
    const GraphicsPipelineState* pipeline = AsGraphics(list.state.pipeline);
    if (signature == nullptr || pipeline == nullptr) return;
    std::shared_ptr<RootTableTracker>& tracker = list.state.draws.rootTables;
    if (tracker == nullptr) tracker = std::make_shared<RootTableTracker>();
    tracker->Remember(*signature, parameter, *pipeline, table);
}

}  // namespace

void SetGraphicsRootDescriptorTable(CommandList& list, u32 parameter, u64 firstDescriptor) {
    WriteDescriptorTableRootArgument(list, list.state.ArgumentsOf(PipelineKind::Graphics), parameter,
                                     firstDescriptor);
    if (list.device.adapter.profile.RootTableTracking)
        RememberTable(list, parameter, static_cast<u32>(firstDescriptor));
}

void TransferRootTables(CommandList& list, const PipelineState& next) {
    RootArguments& arguments = list.state.ArgumentsOf(PipelineKind::Graphics);
    RootTableTracker* tracker = list.state.draws.rootTables.get();
    const RootSignature* signature = arguments.Signature();
    const GraphicsPipelineState* last = AsGraphics(list.state.pipeline);
    if (signature == nullptr || last == nullptr || last == &next) return;

    for (u32 parameter = 0; parameter < signature->Parameters().size(); ++parameter) {
        const std::optional<u32> remembered = tracker->Find(*signature, parameter, *last);
        if (!remembered) continue;
        // What the application has set for this signature is newer than anything that is remembered.
        const u32 set = arguments.TableAt(signature->ArgumentOf(parameter).offset);
        const u32 table = set != 0 ? set : *remembered;
        if (const GraphicsPipelineState* graphics = AsGraphics(&next))
            tracker->Remember(*signature, parameter, *graphics, table);
        if (set == 0) WriteDescriptorTableRootArgument(list, arguments, parameter, table);
    }
}

}  // namespace BRIVO
