#include "shader/isa_disassembler.h"

#include "base/failure.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

// The module's code for a GPU; 0 if the module does not know it.
u32 DisassemblerPlatformCode(const ddi::PlatformDescription& gpu) {
    constexpr u32 Any = 0;
    constexpr struct {
        u32 productFamily, platformCode, code;
    } Codes[] = {
        {9, Any, 0x70000},     {10, Any, 0x70005},    {11, 0x10, 0x80000}, {11, 0x11, 0x80001},
        {12, 0x12, 0x90000},   {12, 0x13, 0x90005},   {12, 0x14, 0x90005}, {12, 0x16, 0x90001},
        {12, 0x17, 0x90001},   {15, Any, 0xB0000},    {17, Any, 0xC0005},  {18, Any, 0xC0001},
        {0xC05, Any, 0xC0005}, {0xC07, Any, 0xC0047},
    };
    for (const auto& row : Codes) {
        if (row.productFamily == gpu.productFamily &&
            (row.platformCode == Any || row.platformCode == gpu.platformCode))
            return row.code;
    }
    return 0;
}

template <class Entry, class... Arguments>
void CallDisassembler(Entry* entry, Arguments... arguments) {
    if (CallOutside([&] { return entry(arguments...); }) != 0) throw Exception(E_FAIL);
}

}  // namespace

void IsaDisassembler::LoadIsaDisassembler() {
    const std::lock_guard lock(mutex_);
    if (module_) return;
    platform::Module module = siblings::LoadDriverStoreLibrary(block_, "vsa64.dll");
    createContext_ = module.Entry<siblings::CreateDisassemblerContext>("vsa_create_context");
    releaseContext_ = module.Entry<siblings::ReleaseDisassemblerContext>("vsa_release_context");
    disassemble_ = module.Entry<siblings::Disassemble>("vsa_disassemble");
    if (createContext_ == nullptr || releaseContext_ == nullptr || disassemble_ == nullptr)
        throw Exception(E_FAIL);
    module_ = std::move(module);
}

IsaDisassembler::Context::Context(const IsaDisassembler& owner) : owner_(owner) {
    assert(owner.module_);
    const siblings::DisassemblerContextOptions options{.platform =
                                                           DisassemblerPlatformCode(owner.block_.platform)};
    CallDisassembler(owner.createContext_, &options, &context_);
}

IsaDisassembler::Context::~Context() {
    static_cast<void>(Guard([this] { Release(); }));
}

std::string_view IsaDisassembler::Context::Disassemble(std::span<const u8> kernel) const {
    const siblings::DisassemblyOptions options;
    const char* listing = nullptr;
    CallDisassembler(owner_.disassemble_, context_, &options, kernel.data(), static_cast<u32>(kernel.size()),
                     nullptr, nullptr, &listing);
    if (listing == nullptr) throw Exception(E_FAIL);
    return listing;
}

// Calls the module only once, even if that fails.
void IsaDisassembler::Context::Release() {
    if (!std::exchange(isReleased_, true)) CallDisassembler(owner_.releaseContext_, context_);
}

}  // namespace BRIVO
