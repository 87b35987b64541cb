#pragma once

#include "siblings/compile_inputs.h"

// Keys of stage programs: two pipeline states share a compiled stage exactly when its keys are equal. Each
// function reads what its stage depends on and fills the stage's `StageHashRecord`, whose `bytecodeHash` is
// there already. Later stages go first: a program's linkage enters the keys of the stages before it.

namespace BRIVO {

void HashPreGsLinkKey(siblings::GraphicsCompileInputs& inputs);
void HashPsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashGsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashDsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashHsProgramState(siblings::GraphicsCompileInputs& inputs);
void HashVsProgramState(siblings::GraphicsCompileInputs& inputs);

}  // namespace BRIVO
