#pragma once

#include <stdexcept>

#include "platform/module.h"
#include "siblings/vtrak.h"

// What a test can see and change of the stand-in instrumentation tool.

namespace sim {

struct InstrumentationControl {
    u32 answer = 0;  // what the driver gets when it attaches
    // The callbacks that the tool registers. Set them before an adapter is opened.
    siblings::VtrakEntries entries{};
    siblings::OpenVtrakArguments opened{};

    static constexpr u64 Context = 0x7001;
};

// Keeps the tool loaded as long as it exists.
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
