#pragma once

#include "siblings/compile_inputs.h"

// The keys under which the programs of stages are cached. Each function computes the key of one stage; the
// `bytecodeHash` in the stage's `StageHashRecord` must be set before. Call them from the last stage to the
// first: a program's linkage is part of the keys of the stages before it.

namespace BRIVO {

void HashPreGsLinkKey(siblings::GraphicsCompileInputs& inputs);
void HashPsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashGsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashDsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashHsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashVsProgramState(siblings::GraphicsCompileInputs& inputs);

}  // namespace BRIVO
