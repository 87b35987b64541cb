#include "cmdlist/protected_session.h"

#include "entry/adapter.h"
#include "gpu/commands.h"

namespace BRIVO {

void SetProtectedSession(CommandList& list, u64 session) {
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    const bool enters = session != 0;
    if (enters == list.state.isProtected) return;

    constexpr u32 Flush = CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush;
    if (enters) {
        auto* translate = list.device.adapter.video.entries.TranslateProtectedSession;
        const u32 application = translate != nullptr ? CallOutside([&] { return translate(session); }) : 0;
        new (buffer) CmdPipelineSelect{CmdPipelineSelect::EnterProtected};
        new (buffer) CmdPipeFlush{.flags = Flush | CmdPipeFlush::ProtectedMemoryOn};
        new (buffer) CmdApplicationId{CmdApplicationId::Header(application)};
        new (buffer) CmdPipelineSelect{CmdPipelineSelect::StayProtected};
    } else {
        new (buffer) CmdPipeFlush{.flags = Flush | CmdPipeFlush::ProtectedMemoryOff};
    }
    list.state.isProtected = enters;
}

}  // namespace BRIVO
