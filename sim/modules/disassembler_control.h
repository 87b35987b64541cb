#pragma once

#include <atomic>

#include "base/types.h"
#include "platform/module.h"

// What a test can see and change of the stand-in disassembler module. Its listing of a kernel is one line:
//   kind 0, code 00000000075BCD15, width 16 → 128 bytes

namespace sim {

struct DisassemblerControl {
    std::atomic<int> calls = 0;
    int failingCall = 0;            // counted from 1
    std::atomic<int> contexts = 0;  // that are not released
    std::atomic<u32> platform = 0;  // of the last context
};

// Keeps the module loaded as long as it exists.
class Disassembler {
  public:
    Disassembler() { control_->failingCall = 0; }
    DisassemblerControl* operator->() const { return control_; }

  private:
    platform::Module module_ = platform::Module::Load("vsa64.dll");
    DisassemblerControl* control_ = module_.Entry<DisassemblerControl*()>("GetDisassemblerControl")();
};

}  // namespace sim
