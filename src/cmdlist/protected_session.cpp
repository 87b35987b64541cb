#include "cmdlist/protected_session.h"

#include "core/adapter.h"
#include "gpu/commands/streamer.h"

namespace BRIVO {

void SetProtectedSession(CommandList& list, u64 session) {
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    const bool enters = session != 0;
    if (enters == list.state.isProtected) return;

    constexpr u32 Flush = CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush;
    if (enters) {
        const u32 application = list.device.adapter.video.NumberOf(session);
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
