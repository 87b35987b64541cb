#pragma once

#include "siblings/compile_inputs.h"

// Keys of stage programs: two pipeline states share a compiled stage exactly when its keys are equal. Each
// function fills its stage's `StageHashRecord`, whose `bytecodeHash` must be set, from everything that the
// stage depends on. Call them from the last stage to the first: a program's linkage is part of the keys of
// the stages before it.

namespace BRIVO {

void HashPreGsLinkKey(siblings::GraphicsCompileInputs& inputs);
void HashPsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashGsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashDsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashHsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashVsProgramState(siblings::GraphicsCompileInputs& inputs);

}  // namespace BRIVO
