#pragma once

#include <functional>

#include "tokens/values.h"

// The statements of a shader. A body is called once, to write its instructions; C++'s own `if` and `for` run
// while the shader is written, so they choose instructions and unroll loops.

namespace tokens {

using Body = std::function<void()>;

void NumThreads(u32 x, u32 y, u32 z);
Uint3 DispatchThreadId();
Uint3 GroupId();
Uint3 GroupThreadId();

void If(const Bool& condition, const Body& body, const Body& otherwise = nullptr);
void ReturnIf(const Bool& condition);

void Loop(const Body& body);
void BreakIf(const Bool& condition);
// for (i = first; i < end; i += step)
void For(const Uint& first, const Uint& end, const Uint& step, const std::function<void(const Uint&)>& body);

// Waits for all threads of the group and for what they wrote to group-shared memory. All threads have to
// reach the barrier.
void GroupBarrier();

}  // namespace tokens
