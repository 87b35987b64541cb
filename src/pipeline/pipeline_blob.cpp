#include "pipeline/pipeline_blob.h"

#include "pipeline/graphics_pipeline_state.h"
#include "pipeline/program_sizes.h"
#include "shader/program_checks.h"

namespace BRIVO {

using siblings::CompiledCsProgram;

namespace {

// Offsets count from the start of the blob. Gaps, and the fields of the other kind of pipeline, are 0. The
// driver itself reads neither the sizes of programs nor whether they swap group counts.
struct BlobHeader {
    enum Kind : u32 { Graphics, Compute };
    u32 kind;  // any value but Graphics means Compute

    CompactGraphicsArgs values;
    u32 viewCount;
    u8 gap68[12];  // room for a pointer to the views, which is not stored
    u32 viewFlags;
    u32 gap84;
    u64 blendOffset;
    u64 multisampleOffset;
    u64 depthStencilOffset;
    u64 vertexFetchOffset;
    u64 secondVertexFetchOffset;  // equal to the first: only one set of elements is stored
    u64 programOffsets[std::size(Stages)];
    u8 gap168[24];
    u64 instructionBytes;
    u64 stateBytes;
    u8 gap208[16];
    u8 swapsGroupCounts;
    u8 gap225[3];
    u32 elementBytes;
    u32 gap232;
    u32 instancingCount;
    u8 gap240[16];
    u32 stages;  // a set of `StageBit`s
    u8 isSingleSampled;
    u8 blendsAdditively;
    u8 gap262[2];

    u32 buildMode;
    u32 gap268;
    u64 computeOffset;
    u64 computeInstructionBytes;
    u64 computeStateBytes;
    u8 gap296[8];
    u64 defaultConstantBytes;
    u8 gap312[16];
    u8 computeSwapsGroupCounts;
    u8 gap329[15];
};
static_assert(sizeof(BlobHeader) == PipelineBlobHeaderBytes && offsetof(BlobHeader, blendOffset) == 88 &&
              offsetof(BlobHeader, instructionBytes) == 192 && offsetof(BlobHeader, elementBytes) == 228 &&
              offsetof(BlobHeader, stages) == 256 && offsetof(BlobHeader, defaultConstantBytes) == 304 &&
              offsetof(BlobHeader, computeSwapsGroupCounts) == 328 &&
              std::has_unique_object_representations_v<BlobHeader>);

void RequireOfBlob(bool isSound, SourcePlace place = SourcePlace::Here()) {
    if (!isSound) Throw(E_INVALIDARG, place);
}

std::span<const u8> BlobFrom(std::span<const u8> blob, u64 offset) {
    return blob.subspan(std::min<u64>(offset, blob.size()));
}

class SectionWriter {
  public:
    explicit SectionWriter(u8* blob) : bytes_(blob) { bytes_.Write(BlobHeader{}); }

    void Begin(u64& offset) { offset = bytes_.Position(); }
    void Pass(const void* data, std::size_t size) { bytes_.Write(data, size); }
    base::ByteWriter& Bytes() { return bytes_; }

  private:
    base::ByteWriter bytes_;
};

class SectionReader {
  public:
    explicit SectionReader(std::span<const u8> blob) : blob_(blob) {}

    void Begin(u64 offset) { rest_ = BlobFrom(blob_, offset); }
    void Pass(void* data, std::size_t size) {
        RequireOfBlob(size <= rest_.size());
        std::memcpy(data, rest_.data(), size);
        rest_ = rest_.subspan(size);
    }

  private:
    const std::span<const u8> blob_;
    std::span<const u8> rest_;
};

// Writes or reads the sections before the programs.
template <class Sections, class Header, class Blocks>
void PassFixedFunctions(Sections& sections, Header& header, Blocks& blocks) {
    const auto pass = [&](auto&... parts) { (sections.Pass(&parts, sizeof parts), ...); };
    sections.Begin(header.blendOffset);
    pass(blocks.blendTable, blocks.pixelBlend);
    sections.Begin(header.multisampleOffset);
    pass(blocks.clip, blocks.raster, blocks.triangleSetup, blocks.multisample, blocks.samplePattern,
         blocks.sampleMask);
    sections.Begin(header.depthStencilOffset);
    pass(blocks.depthStencil);
    sections.Begin(header.vertexFetchOffset);
    sections.Pass(&blocks.vertexElements, header.elementBytes);
    sections.Pass(blocks.instancing.commands, header.instancingCount * sizeof(CmdVertexFetchInstancing));
    u8 unused = 0;
    pass(blocks.vertexFetch, unused);
}

// Copies from the header to `StoredGraphics`, or back.
template <class From, class To>
void CopyGraphicsValues(const From& from, To& to) {
    to.values = from.values;
    to.viewCount = from.viewCount;
    to.viewFlags = from.viewFlags;
    to.isSingleSampled = from.isSingleSampled != 0;
    to.blendsAdditively = from.blendsAdditively != 0;
}

template <class Record>
bool SwapsGroupCounts(const Record& program) {
    return program.tail.dispatchMode == siblings::ProgramTail::SwapsGroupCounts;
}

// Fills in the commands of a program's record that depend on the whole pipeline.
template <class Record>
void AddPipelineCommands(Record& program, Stage stage, const StoredGraphics& pipeline) {
    if constexpr (requires { program.urb; })
        program.urb = std::bit_cast<siblings::UrbPacket>(pipeline.stageData[static_cast<u32>(stage)]);
    if constexpr (requires { program.streamOutput; }) {
        if (!pipeline.streamOutput) return;
        const auto& [switches, declarations, entryCount] = *pipeline.streamOutput;
        program.hasStreamOutput = true;
        program.streamOutputCount = entryCount;
        std::memcpy(program.streamOutput, &switches, sizeof switches);
        const std::size_t bytes =
            std::min(sizeof program.streamOutputDeclarations, declarations.size() * sizeof(u32));
        base::CopyBytes({reinterpret_cast<const u8*>(declarations.data()), bytes},
                        program.streamOutputDeclarations);
    }
}

// An absent stage is written as a record without a kernel.
template <class Record>
void WriteStage(SectionWriter& sections, BlobHeader& header, Stage stage, const StageProgram<Record>& program,
                const StoredGraphics& pipeline) {
    Record record{};
    if (program != nullptr) {
        record = program->Compiled();
        header.stages |= StageBit(stage);
        header.swapsGroupCounts |= SwapsGroupCounts(record);
    }
    AddPipelineCommands(record, stage, pipeline);
    sections.Begin(header.programOffsets[static_cast<u32>(stage)]);
    SerializeCompiledProgram(sections.Bytes(), record);
}

void WriteContent(SectionWriter& sections, BlobHeader& header, const StoredGraphics& pipeline) {
    header.kind = BlobHeader::Graphics;
    CopyGraphicsValues(pipeline, header);
    header.elementBytes = pipeline.blocks.vertexElements.Size();
    header.instancingCount = pipeline.blocks.instancing.count;
    PassFixedFunctions(sections, header, pipeline.blocks);
    header.secondVertexFetchOffset = header.vertexFetchOffset;
    ProgramSizes sizes;
    ForEachStageProgram(pipeline.programs, [&](Stage stage, const auto& program) {
        WriteStage(sections, header, stage, program, pipeline);
        if (program != nullptr) sizes.Add(program->Compiled());
    });
    header.instructionBytes = sizes.instructionBytes;
    header.stateBytes = sizes.stateBytes;
}

void WriteContent(SectionWriter& sections, BlobHeader& header, const StoredCompute& pipeline) {
    header.kind = BlobHeader::Compute;
    const CompiledCsProgram& program = pipeline.program.record;
    ProgramSizes sizes;
    sizes.Add(program);
    header.computeInstructionBytes = sizes.instructionBytes;
    header.computeStateBytes = 2 * sizes.stateBytes;
    header.computeSwapsGroupCounts = SwapsGroupCounts(program);
    header.defaultConstantBytes = program.defaultConstants.count;
    sections.Begin(header.computeOffset);
    SerializeCompiledProgram(sections.Bytes(), program);
}

template <class... Commands>
bool HaveTheirHeaders(const Commands&... commands) {
    return (IsHeaderOf<Commands>(base::Load<u32>(&commands)) && ...);
}

// The commands go into command buffers as they are, so with a wrong header the GPU would run another command.
bool AreTheRightCommands(const FixedFunctionBlocks& blocks, u32 elementBytes) {
    const CmdVertexElements& elements = blocks.vertexElements;
    return HaveTheirHeaders(blocks.pixelBlend, blocks.clip, blocks.raster, blocks.triangleSetup,
                            blocks.multisample, blocks.samplePattern, blocks.sampleMask,
                            blocks.depthStencil.command) &&
           IsHeaderOf<CmdVertexFetch>(blocks.vertexFetch.dwords[0], CmdVertexFetch::CutsStrips.Mask()) &&
           elements.header == CmdVertexElements::Header(elements.Count()) &&
           elements.Size() == elementBytes &&
           std::ranges::all_of(std::span(blocks.instancing.commands, blocks.instancing.count),
                               HaveTheirHeaders<CmdVertexFetchInstancing>);
}

template <class Record>
void ReadStage(std::span<const u8> bytes, StageProgram<Record>& stage) {
    std::optional<Program<Record>> program = DeserializeCompiledProgram<Record>(bytes);
    RequireOfBlob(program && IsUsable(program->record));
    stage = std::make_shared<SharedProgram<Record>>(std::move(*program));
}

void ReadGraphics(std::span<const u8> blob, const BlobHeader& header, StoredGraphics& pipeline) {
    RequireOfBlob(header.values.targetCount <= ddi::MaxRenderTargets &&
                  header.elementBytes <= sizeof(CmdVertexElements) &&
                  header.instancingCount <= MaxVertexElements);
    CopyGraphicsValues(header, pipeline);
    SectionReader sections(blob);
    PassFixedFunctions(sections, header, pipeline.blocks);
    pipeline.blocks.instancing.count = header.instancingCount;
    RequireOfBlob(AreTheRightCommands(pipeline.blocks, header.elementBytes));

    pipeline.programs.compileMode = header.buildMode;
    ForEachStageProgram(pipeline.programs, [&](Stage stage, auto& program) {
        if ((header.stages & StageBit(stage)) != 0)
            ReadStage(BlobFrom(blob, header.programOffsets[static_cast<u32>(stage)]), program);
    });
}

}  // namespace

u64 WritePipelineBlob(const StoredPipeline& pipeline, u8* destination) {
    BlobHeader header{.buildMode = pipeline.buildMode};
    SectionWriter sections(destination);
    std::visit([&](const auto& content) { WriteContent(sections, header, content); }, pipeline.content);
    if (destination != nullptr) base::Store<BlobHeader>(destination, 0, header);
    return sections.Bytes().Position();
}

StoredPipeline ReadPipelineBlob(std::span<const u8> bytes) {
    RequireOfBlob(bytes.size() >= sizeof(BlobHeader));
    const auto header = base::Load<BlobHeader>(bytes.data());
    RequireOfBlob(header.buildMode == BuildMode::Final || header.buildMode == BuildMode::Quick);
    StoredPipeline pipeline{header.buildMode};
    if (header.kind == BlobHeader::Graphics) {
        ReadGraphics(bytes, header, pipeline.content.emplace<StoredGraphics>());
    } else {
        auto program = FindComputeProgramInBlob(bytes);
        RequireOfBlob(program.has_value());
        std::get<StoredCompute>(pipeline.content).program = std::move(*program);
    }
    return pipeline;
}

std::optional<Program<CompiledCsProgram>> FindComputeProgramInBlob(std::span<const u8> bytes) {
    if (bytes.size() < sizeof(BlobHeader)) return std::nullopt;
    const auto header = base::Load<BlobHeader>(bytes.data());
    if (header.kind == BlobHeader::Graphics) return std::nullopt;
    auto program = DeserializeCompiledProgram<CompiledCsProgram>(BlobFrom(bytes, header.computeOffset),
                                                                 header.defaultConstantBytes);
    if (program && !IsUsable(program->record)) program.reset();
    return program;
}

}  // namespace BRIVO
