#include "tokens/statements.h"

namespace tokens {

void NumThreads(u32 x, u32 y, u32 z) {
    Writer::Current().SetGroupSize(x, y, z);
}

Uint3 DispatchThreadId() {
    return Uint3(Writer::Current().UseInput(RegisterFile::DispatchThreadId));
}

Uint3 GroupId() {
    return Uint3(Writer::Current().UseInput(RegisterFile::GroupId));
}

Uint3 GroupThreadId() {
    return Uint3(Writer::Current().UseInput(RegisterFile::GroupThreadId));
}

void If(const Bool& condition, const Body& body, const Body& otherwise) {
    Writer& writer = Writer::Current();
    writer.Emit(Opcode::If, {condition.Source()}, Control::IfNotZero);
    body();
    if (otherwise) {
        writer.Emit(Opcode::Else);
        otherwise();
    }
    writer.Emit(Opcode::EndIf);
}

void ReturnIf(const Bool& condition) {
    If(condition, [] { Writer::Current().Emit(Opcode::Return); });
}

void Loop(const Body& body) {
    Writer::Current().Emit(Opcode::Loop);
    body();
    Writer::Current().Emit(Opcode::EndLoop);
}

void BreakIf(const Bool& condition) {
    Writer::Current().Emit(Opcode::BreakIf, {condition.Source()}, Control::IfNotZero);
}

void For(const Uint& first, const Uint& end, const Uint& step, const std::function<void(const Uint&)>& body) {
    Variable<Uint> i(first);
    Loop([&] {
        BreakIf(i >= end);
        body(i);
        i += step;
    });
}

void GroupBarrier() {
    Writer::Current().Emit(Opcode::Synchronize, {}, Control::WaitForGroup | Control::FenceGroupShared);
}

}  // namespace tokens
