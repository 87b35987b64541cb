#include "sim/gpu/caches.h"

#include <gmock/gmock.h>

#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"
#include "sim/gpu/stream.h"

namespace sim {
namespace {

using Flags = BRIVO::CmdPipeFlush::Flags;
using testing::HasSubstr;

class OnePage final : public GpuMemory {
  public:
    Run Reach(u64 address) override { return {&bytes_[address], sizeof bytes_ - address}; }

  private:
    alignas(64) u8 bytes_[256]{};
};

// What one command does. Every write changes the dword.
using Step = std::function<void(GpuCaches&)>;
Step Reads(Cache cache, u64 address = 0) {
    return [=](GpuCaches& caches) { caches.Through(cache).Load<u32>(address); };
}
Step Writes(Cache cache, u64 address = 0) {
    return [=](GpuCaches& caches) {
        caches.Through(cache).Store<u32>(address, caches.Reach(address).memory[0] + 1);
    };
}
Step StreamerWrites(u64 address = 0) {
    return [=](GpuCaches& caches) { caches.Store<u32>(address, caches.Reach(address).memory[0] + 1); };
}
Step Flush(u32 flags) {
    return [=](GpuCaches& caches) { caches.Flush(flags); };
}

std::string FaultOf(const std::vector<Step>& steps) {
    const BRIVO::CmdDrawPrimitive words{};
    Command command{FindCommand(words.header), 0, {&words.header, 1}};
    OnePage memory;
    GpuCaches caches(memory);
    try {
        for (const Step& step : steps) {
            command.address += 16;
            caches.BeginCommand(command);
            step(caches);
        }
    } catch (const GpuFault& fault) {
        return fault.what();
    }
    return "none";
}

TEST(GpuCachesTest, RefuseOnlyRealHazards) {
    using enum Cache;
    const Step submission = [](GpuCaches& caches) { caches.BeginSubmission(); };
    const Step stall = Flush(Flags::Stall);
    const Step storesLate = [](GpuCaches& caches) { caches.StoreLate(0, 7); };
    const Step streamerReads = [](GpuCaches& caches) { caches.Load<u32>(4); };
    const Step works = [](GpuCaches& caches) { caches.BeginWork(); };
    const Step changesModes = [](GpuCaches& caches) { caches.ExpectIdle(); };
    const struct {
        std::vector<Step> steps;
        const char* fault;
    } cases[] = {
        {{Reads(State), stall, StreamerWrites(), Reads(State)},
         "CmdDrawPrimitive at 0x40 reads stale bytes at 0x0, in the state cache since CmdDrawPrimitive at "
         "0x10."},
        {{Reads(State), StreamerWrites(4), Reads(State)}, "none"},
        {{Reads(State), StreamerWrites(4), Reads(State, 4)}, "stale bytes at 0x4"},
        {{Reads(State), stall, StreamerWrites(), Flush(Flags::TextureInvalidate), Reads(State)},
         "stale bytes"},
        {{Reads(State), stall, StreamerWrites(), submission, Reads(State)}, "stale bytes"},
        {{Reads(State), stall, StreamerWrites(), Flush(Flags::StateInvalidate), Reads(State)}, "none"},

        {{Writes(RenderTargets), Reads(Textures)},
         "at 0x20 needs the bytes at 0x0, which CmdDrawPrimitive at 0x10 has left in the render-target "
         "cache"},
        {{Writes(RenderTargets), StreamerWrites()}, "has left in the render-target cache"},
        {{Writes(RenderTargets), Writes(Depth, 4), Reads(RenderTargets), Reads(Textures, 8)}, "none"},
        {{Writes(RenderTargets), Flush(Flags::RenderTargetFlush), Reads(Textures)}, "none"},
        {{Writes(RenderTargets), submission, Reads(Textures)}, "none"},

        {{Writes(DataPort), Reads(DataPort)},
         "at 0x20 does not wait for CmdDrawPrimitive at 0x10, which writes the bytes at 0x0"},
        {{Writes(DataPort), Writes(DataPort, 4), Writes(DataPort, 8)}, "none"},
        {{Writes(DataPort), Writes(DataPort, 4), Reads(DataPort)}, "does not wait"},
        {{Writes(DataPort), stall, Writes(DataPort, 4), Reads(DataPort)}, "none"},

        {{Reads(Textures), StreamerWrites()},
         "at 0x20 does not wait for CmdDrawPrimitive at 0x10, which may still read the bytes at 0x0"},
        {{Reads(Textures), Reads(Textures, 4), Writes(RenderTargets)}, "may still read"},
        {{Reads(DataPort), Writes(DataPort)}, "may still read"},
        {{Reads(Depth), Writes(Depth)}, "none"},
        {{Reads(Textures), Writes(RenderTargets, 4), stall, Writes(DataPort, 8)}, "none"},

        {{storesLate, streamerReads}, "does not wait for CmdDrawPrimitive at 0x10, which writes"},
        {{storesLate, stall, streamerReads}, "none"},
        {{works, changesModes}, "does not wait for CmdDrawPrimitive at 0x10, which may still be running"},
        {{works, stall, changesModes}, "none"},
    };
    for (const auto& [steps, fault] : cases)
        EXPECT_THAT(FaultOf(steps), HasSubstr(fault)) << "case " << &steps - &cases[0].steps;
}

}  // namespace
}  // namespace sim
