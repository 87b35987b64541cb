#include "passes/anti_aliasing/kernels.h"

#include "passes/anti_aliasing/working_data.h"

namespace BRIVO::AuxPassA {

namespace {

// The shape of the dispatch shows which kernel the arguments are for. A counter keeps growing when its list
// is full, so the length of the list limits the count.
void BuildArguments() {
    NumThreads(1, 1, 1);
    const auto groupsFor = [](const Uint& items, u32 ofGroup) {
        return (items + (ofGroup - 1)) >> std::countr_zero(ofGroup);
    };
    If(GroupId().X() == 1, [&] {
        const Uint count = Min(Arguments.Load(ArgumentBuffer::CandidateCounter), Candidates.Count());
        Arguments.Store(ArgumentBuffer::Groups, Uint4(groupsFor(count, CandidatesOfGroup), 1, 1, count));
    });
    If(GroupId().Y() == 1, [&] {
        const Uint count = Min(Arguments.Load(ArgumentBuffer::QuadCounter), Quads.Count());
        Arguments.Store(ArgumentBuffer::Groups, Uint4(1, groupsFor(count, QuadsOfGroup), 1, count));
        Arguments.Store(ArgumentBuffer::CandidateCounter, 0);
        Arguments.Store(ArgumentBuffer::QuadCounter, 0);
        Arguments.Store(ArgumentBuffer::RecordCounter, 0);
    });
}

}  // namespace

std::span<const u32> CodeOf(Kernel kernel) {
    using tokens::CodeOf;
    constexpr std::span<const u32> (*Kernels[KernelCount])() = {
        CodeOf<DetectEdges>,          CodeOf<BlendLowRange>,  CodeOf<BlendWideRange>,
        CodeOf<ResolveLowRange>,      CodeOf<ResolveToSrgb>,  CodeOf<ResolveWideRange>,
        CodeOf<ResolveToPackedWords>, CodeOf<BuildArguments>,
    };
    return Kernels[static_cast<u32>(kernel)]();
}

}  // namespace BRIVO::AuxPassA
