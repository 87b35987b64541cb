#pragma once

#include <string>

namespace BRIVO {

class IsaDisassembler;
class PipelineState;

// An XML document with the listing of each stage's kernel, for tools. The disassembler must be loaded.
std::string MakeShaderComment(const IsaDisassembler& disassembler, const PipelineState& pipeline);

}  // namespace BRIVO
