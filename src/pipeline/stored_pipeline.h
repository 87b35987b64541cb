#pragma once

#include <variant>

#include "gpu/pipeline_blocks.h"
#include "pipeline/pipeline_create_args.h"
#include "shader/graphics_programs.h"

// What a pipeline library or a cached blob stores of a pipeline state, so that creating it again needs no
// compile. `pipeline_blob.h` has the binary form.

namespace BRIVO {

class PipelineState;

struct StoredCompute {
    Program<siblings::CompiledCsProgram> program;  // without a kernel if it cannot be stored
};

// Mesh stages are not stored.
struct StoredGraphics {
    CompactGraphicsArgs values;
    u32 viewCount;
    u32 viewFlags;
    bool isSingleSampled;

    bool blendsAdditively;
    FixedFunctionBlocks blocks;
    GraphicsProgramState programs;

    // Written to the blob for other readers. The driver itself never reads them back: it encodes the commands
    // anew.
    std::array<CmdStageData, 4> stageData;
    struct StreamOutputCommands {
        CmdStreamOut switches;
        std::vector<u32> declarations;
        u32 entryCount;
    };
    std::optional<StreamOutputCommands> streamOutput;

    // Replaces the plain values in `arguments` by the stored ones. Throws E_INVALIDARG if `arguments` have a
    // shader whose program was not stored, or another number of views.
    void PutValuesInto(PipelineCreateArgs& arguments) const;
};

// The stored form of one pipeline state. Shares its programs, and may outlive it.
struct StoredPipeline {
    u32 buildMode;
    std::variant<StoredCompute, StoredGraphics> content;

    static StoredPipeline Of(const PipelineState& pipeline);

    // Null for the other kind.
    const StoredCompute* Compute() const { return std::get_if<StoredCompute>(&content); }
    const StoredGraphics* Graphics() const { return std::get_if<StoredGraphics>(&content); }
};

}  // namespace BRIVO
