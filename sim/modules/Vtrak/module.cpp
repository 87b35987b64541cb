#include "sim/modules/instrumentation_control.h"

// The stand-in instrumentation tool: registers the callbacks that the test has chosen.

namespace {

sim::InstrumentationControl control;

}  // namespace

extern "C" [[gnu::visibility("default")]] u32 OpenVtrak(siblings::OpenVtrakArguments* arguments) {
    control.opened = *arguments;
    *arguments->entries = control.entries;
    arguments->context = sim::InstrumentationControl::Context;
    return control.answer;
}

extern "C" [[gnu::visibility("default")]] sim::InstrumentationControl* GetInstrumentationControl() {
    return &control;
}
