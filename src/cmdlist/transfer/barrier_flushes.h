#pragma once

#include "ddi/barriers.h"

// Which caches a barrier flushes and invalidates. The state before it decides: after reads the read caches
// are invalidated, after writes the write caches are flushed. The state after it matters only for vertex
// fetch and for reads by the command streamer.

namespace BRIVO {

class CommandList;

inline constexpr u32 FetchedStates =
    ddi::ResourceState::VertexAndConstantBuffer | ddi::ResourceState::IndexBuffer;
inline constexpr u32 ReadStates = FetchedStates | ddi::ResourceState::UnorderedAccess |
                                  ddi::ResourceState::DepthRead | ddi::ResourceState::ShaderResource |
                                  ddi::ResourceState::StreamOut | ddi::ResourceState::IndirectArgument |
                                  ddi::ResourceState::CopySource | ddi::ResourceState::ResolveSource |
                                  ddi::ResourceState::ShadingRateSource;
// The states in which draws write. Copies and resolves are draws too.
inline constexpr u32 DrawnStates = ddi::ResourceState::RenderTarget | ddi::ResourceState::CopyDestination |
                                   ddi::ResourceState::ResolveDestination | ddi::ResourceState::StreamOut;
inline constexpr u32 WrittenStates =
    DrawnStates | ddi::ResourceState::UnorderedAccess | ddi::ResourceState::DepthWrite;

// What one barrier needs, as bits.
struct BarrierFlushRequest {
    enum : u32 {
        InvalidateReads = 1u << 0,
        InvalidateVertexFetch = 1u << 1,
        FlushEverything = 1u << 5,
        FlushUnorderedAccess = 1u << 6,
        FlushForCpu = 1u << 7,  // writes to memory that the CPU sees, and aliasing barriers
        // Writes to memory that the CPU does not see: what wrote, and whether the command streamer reads
        // next. These flags have the same values as the resource states.
        RenderWritten = ddi::ResourceState::RenderTarget,
        DepthWritten = ddi::ResourceState::DepthWrite,
        DataWritten = ddi::ResourceState::UnorderedAccess,
        StreamerReads = ddi::ResourceState::StreamOut | ddi::ResourceState::IndirectArgument,

        Writers = RenderWritten | DepthWritten | DataWritten,
    };
    u32 needs = 0;
    bool namesWriters = false;  // `needs` says what wrote
};

// Remembers the flushes that earlier barriers of a call have written, so that similar barriers flush only
// once.
class BarrierFlushTracker {
  public:
    explicit BarrierFlushTracker(CommandList& list) : list_(list) {}

    void EmitBarrierFlushes(BarrierFlushRequest request) {
        if ((request.needs & ~done_) != 0) [[unlikely]]
            done_ |= Emit(list_, request.needs & ~done_);
        if (request.namesWriters) done_ &= request.needs | ~Request::Writers;
        settled_ = NeedsNothing;
    }

    void EmitTransitionFlushes(u32 before, u32 after, bool isCpuVisible) {
        using State = ddi::ResourceState;
        const Transition transition{u64{after} << 32 | before, isCpuVisible};
        if (transition == settled_) return;
        Request request;
        if (before == State::Common || (before & ReadStates) != 0) {
            request.needs = Request::InvalidateReads;
            if ((before & State::UnorderedAccess) != 0) request.needs |= Request::FlushUnorderedAccess;
            if (MayFetchStaleVertices(before, after)) request.needs |= Request::InvalidateVertexFetch;
        }
        if ((before & WrittenStates) != 0) {
            request.needs |= isCpuVisible ? Request::FlushForCpu : WritersOf(before, after);
            request.namesWriters = !isCpuVisible;
        }
        EmitBarrierFlushes(request);
        if ((request.needs & Request::StreamerReads) == 0) settled_ = transition;
    }

    bool isDepthWritten = false;  // by resolves of the batch: FlushDepth has to follow its last barrier

  private:
    using Request = BarrierFlushRequest;
    struct Transition {
        u64 states;  // after and before
        bool isCpuVisible;
        bool operator==(const Transition&) const = default;
    };
    static constexpr Transition NeedsNothing{1u << 31, false};  // no such state exists
    static_assert((NeedsNothing.states & (ReadStates | WrittenStates)) == 0);

    static bool MayFetchStaleVertices(u32 before, u32 after) {
        using State = ddi::ResourceState;
        // The vertex-fetch cache may hold what was fetched. It is invalidated now, because the command
        // streamer, which invalidates no cache, may overwrite that memory after this barrier or a later one.
        if ((before & FetchedStates) != 0) return true;
        return (after & State::CopyDestination) != 0 ? (before & State::StreamOut) != 0
                                                     : (after & FetchedStates) != 0;
    }
    static u32 WritersOf(u32 before, u32 after) {
        const u32 drawn = (before & DrawnStates) != 0 ? Request::RenderWritten : 0u;
        return drawn | (before & Request::Writers) | (after & Request::StreamerReads);
    }
    // Returns the requests that need no further flush.
    static u32 Emit(CommandList& list, u32 needs);

    CommandList& list_;
    u32 done_ = 0;
    Transition settled_ = NeedsNothing;  // repeating this one would write nothing; usually the last one
};

}  // namespace BRIVO
