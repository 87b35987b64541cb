#pragma once

#include "gpu/commands/graphics.h"
#include "shader/last_place.h"
#include "shader/program.h"

namespace BRIVO {

// A stage's bit in a set of stages.
inline constexpr u32 StageBits[] = {1 << 1, 1 << 3, 1 << 4, 1 << 2, 1 << 0};
constexpr u32 StageBit(Stage stage) {
    return StageBits[static_cast<u32>(stage)];
}

// A program that several pipeline states may use. They also share its copy in GPU memory, so a switch between
// them does not write the stage's shader command again.
template <class Record>
struct SharedProgram {
    explicit SharedProgram(Program<Record> given) : program(std::move(given)) {}
    // Constructs the program in place from the result of `get`, because records are large.
    explicit SharedProgram(std::invocable auto get) : program(get()) {}

    Program<Record> program;
    mutable LastPlace code;
    mutable LastPlace data;

    const Record& Compiled() const { return program.record; }
};

template <class Record>
using StageProgram = std::shared_ptr<const SharedProgram<Record>>;

// The programs of a graphics pipeline state; null for the stages that it does not have.
struct GraphicsProgramState {
    GraphicsProgramState() {}  // with a defaulted constructor, g++ would clear the whole object first

    StageProgram<siblings::CompiledVsProgram> vertex;
    StageProgram<siblings::CompiledHsProgram> hull;
    StageProgram<siblings::CompiledDsProgram> domain;
    StageProgram<siblings::CompiledGsProgram> geometry;
    StageProgram<siblings::CompiledPsProgram> pixel;
    StageProgram<siblings::CompiledAsProgram> amplification;
    StageProgram<siblings::CompiledMsProgram> mesh;

    u32 compileMode = 0;  // 0 for the final programs
    // Whether the programs were compiled for a blend state that `RemoveNoOpBlending` has changed.
    bool hasReplacedBlend = false;
    // The sizes of two buffers that the programs use as working memory. Nothing sets them yet.
    u64 workBytes[2]{};
};

// Calls `visit(stage, program)` for each stage from vertex to pixel, including absent ones.
template <class Programs, class Visit>
void ForEachStageProgram(Programs& programs, Visit&& visit) {
    visit(Stage::Vertex, programs.vertex);
    visit(Stage::Hull, programs.hull);
    visit(Stage::Domain, programs.domain);
    visit(Stage::Geometry, programs.geometry);
    visit(Stage::Pixel, programs.pixel);
}

}  // namespace BRIVO
