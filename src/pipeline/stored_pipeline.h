#pragma once

#include <variant>

#include "gpu/pipeline_blocks.h"
#include "pipeline/pipeline_create_args.h"
#include "shader/graphics_programs.h"

// What a pipeline library or a cached blob keeps of a pipeline state: with the objects of its description, it
// is enough to build the state again without a compile. `pipeline_blob.h` has its form in bytes.

namespace BRIVO {

class PipelineState;

struct StoredCompute {
    Program<siblings::CompiledCsProgram> program;  // without a kernel if it cannot be stored
};

// Mesh stages are not kept.
struct StoredGraphics {
    CompactGraphicsArgs values;
    u32 viewCount;
    u32 viewFlags;
    bool isSingleSampled;

    bool blendsAdditively;
    FixedFunctionBlocks blocks;
    GraphicsProgramState programs;

    // Only written for other readers: the driver encodes these commands anew.
    std::array<CmdStageData, 4> stageData;
    struct StreamOutputCommands {
        CmdStreamOut switches;
        std::vector<u32> declarations;
        u32 entryCount;
    };
    std::optional<StreamOutputCommands> streamOutput;

    // Replaces the plain values in `arguments` by the stored ones. Throws E_INVALIDARG when `arguments` name
    // a stage or views that this pipeline did not have.
    void PutValuesInto(PipelineCreateArgs& arguments) const;
};

// It shares the programs with its pipeline state, and may outlive that one.
struct StoredPipeline {
    u32 buildMode;
    std::variant<StoredCompute, StoredGraphics> content;

    static StoredPipeline Of(const PipelineState& pipeline);

    // Null for the other kind.
    const StoredCompute* Compute() const { return std::get_if<StoredCompute>(&content); }
    const StoredGraphics* Graphics() const { return std::get_if<StoredGraphics>(&content); }
};

}  // namespace BRIVO
