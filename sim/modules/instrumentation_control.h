#pragma once

#include <stdexcept>

#include "platform/module.h"
#include "siblings/vtrak.h"

// What a test sees of the stand-in instrumentation tool.

namespace sim {

struct InstrumentationControl {
    u32 answer = 0;  // to the driver that wants to attach
    // What the tool wants to hear of. Set before an adapter opens.
    siblings::VtrakEntries entries{};
    siblings::OpenVtrakArguments opened{};

    static constexpr u64 Context = 0x7001;
};

// The tool, in the process as long as one lives.
class InstrumentationTool {
  public:
    InstrumentationTool() : module_(platform::Module::Load("Vtrak")) {
        auto* entry = module_.Entry<InstrumentationControl*()>("GetInstrumentationControl");
        if (entry == nullptr) throw std::runtime_error("The instrumentation tool cannot be found.");
        control_ = entry();
        *control_ = {};
    }
    InstrumentationControl* operator->() const { return control_; }

  private:
    platform::Module module_;
    InstrumentationControl* control_;
};

}  // namespace sim
