#pragma once

#include <mutex>
#include <span>
#include <string_view>

#include "ddi/front_end_block.h"
#include "platform/module.h"
#include "siblings/disassembler.h"

namespace BRIVO {

// The disassembler module, as one adapter uses it. Throws E_FAIL if the module fails.
class IsaDisassembler {
  public:
    explicit IsaDisassembler(const ddi::FrontEndAdapterBlock& block) : block_(block) {}

    // Loads the module, unless that is done already. After a failure the next call tries again.
    void LoadIsaDisassembler();

    // One thread's use of the loaded module.
    class Context {
      public:
        explicit Context(const IsaDisassembler& owner);
        ~Context();
        Context(const Context&) = delete;
        Context& operator=(const Context&) = delete;

        // The listing is valid until the next call.
        std::string_view Disassemble(std::span<const u8> kernel) const;
        // Unlike the destructor, this throws if the module fails.
        void Release();

      private:
        const IsaDisassembler& owner_;
        void* context_ = nullptr;
        bool isReleased_ = false;
    };

  private:
    const ddi::FrontEndAdapterBlock& block_;
    std::mutex mutex_;  // held while loading the module; the members below never change after that
    platform::Module module_;
    siblings::CreateDisassemblerContext* createContext_ = nullptr;
    siblings::ReleaseDisassemblerContext* releaseContext_ = nullptr;
    siblings::Disassemble* disassemble_ = nullptr;
};

}  // namespace BRIVO
