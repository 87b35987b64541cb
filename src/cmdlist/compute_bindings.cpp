#include "cmdlist/compute_bindings.h"

#include "cmdlist/binding_tables.h"
#include "gpu/surface_state.h"
#include "pipeline/patch_inputs.h"
#include "shader/kernel_bindings.h"
#include "shader/kernel_layout.h"

namespace BRIVO {

namespace {

using Argument = KernelBindings::Argument;

// A binding table for the views of one dispatch, filled from its start.
class BindingTable {
  public:
    // The kernel descriptor takes half of the table's offset, without the low 5 bits. So the table is aligned
    // to 64 bytes.
    BindingTable(CommandList& list, u32 views)
        : heap_(list.memory.surfaceStates),
          space_(ReserveSurfaceStates(list, views + Alignment / 2 / sizeof(u32), views)),
          offset_(base::AlignUp(space_.offset, Alignment)) {}

    void Add(const SurfaceStateDescriptor& view) {
        const CommandSpace copy = heap_.Reserve();
        base::Store<SurfaceStateDescriptor>(copy.cpu, 0, view);
        base::Store<u32>(space_.cpu, offset_ - space_.offset + count_++ * sizeof(u32), copy.offset);
    }

    void WriteTo(KernelDescriptor& descriptor, bool withCount) const {
        descriptor.Set(KernelDescriptor::BindingTable, offset_ / 2);
        descriptor.Set(KernelDescriptor::BindingTableEntries, withCount ? count_ : 0);
    }

  private:
    static constexpr u32 Alignment = 64;

    StateHeap& heap_;
    const CommandSpace space_;
    const u32 offset_;
    u32 count_ = 0;
};

class Binder {
  public:
    Binder(CommandList& list, const KernelBindings& bindings)
        : bindings_(bindings),
          values_(list.state.ArgumentsOf(PipelineKind::Compute).Values()),
          heap_(list.state.heaps[ddi::DescriptorHeapType::Views]) {
        if (heap_ == nullptr || bindings.views != ViewBinding::ByBindingTable) return;
        u32 views = 0;
        for (const Argument& argument : bindings.arguments) {
            views += argument.isViewTable;
            hasBuffers_ |= argument.isViewTable && IsBuffer(ViewOf(argument));
        }
        table_.emplace(list, views);
    }

    // Returns how many bytes of `room` the arguments take. Fills `places` as described at NotePlaces.
    u32 WriteArguments(u8* to, u32 room, std::span<u32> places) {
        u32 freed = 0, end = 0;
        for (const Argument& argument : bindings_.arguments) {
            if (table_ && argument.isViewTable) {
                const SurfaceStateDescriptor view = ViewOf(argument);
                table_->Add(view);
                // If there are buffers too, a texture gets only its entry in the table, and no argument.
                if (hasBuffers_ && !IsBuffer(view) && argument.size == FixedArguments::SlotBytes) {
                    freed += argument.size;
                    continue;
                }
            }
            Write(argument, to + argument.kernelOffset - freed);
            NotePlaces(argument, argument.kernelOffset - freed, places);
            end = std::max(end, argument.kernelOffset - freed + argument.size);
        }
        for (const KernelBindings::Patch& patch : bindings_.patches) {
            base::Store<u32>(to, patch.offset, patch.value);
            end = std::max<u32>(end, patch.offset + sizeof(u32));
        }
        return freed != 0 ? base::AlignUp(end, RegisterBytes) : room;
    }

    void WriteTableTo(KernelDescriptor& descriptor) const {
        if (table_) table_->WriteTo(descriptor, bindings_.countsBindingTable);
    }

  private:
    static bool IsBuffer(const SurfaceStateDescriptor& view) {
        return view.Get(SurfaceStateDescriptor::Type) == SurfaceStateDescriptor::SurfaceType::Buffer;
    }

    // Empty if the list has no such argument: its root signature can differ from the pipeline state's.
    std::span<const u8> ValueOf(const Argument& argument, u32 size) const {
        return u64{argument.rootOffset} + size <= values_.size() ? values_.subspan(argument.rootOffset, size)
                                                                 : std::span<const u8>();
    }

    u32 HeapOffsetOf(const Argument& argument) const {
        const std::span<const u8> name = ValueOf(argument, sizeof(u32));
        return name.empty() ? 0 : base::Load<u32>(name.data()) >> BindlessShift;
    }

    SurfaceStateDescriptor ViewOf(const Argument& argument) const {
        const InternalBuffer& views = heap_->Storage();
        const u64 offset = HeapOffsetOf(argument);
        return offset + sizeof(SurfaceStateDescriptor) <= views.size
                   ? base::Load<SurfaceStateDescriptor>(views.cpuAddress, offset)
                   : SurfaceStateDescriptor{};
    }

    void Write(const Argument& argument, u8* to) const {
        const auto write = [&](u64 value) { std::memcpy(to, &value, argument.size); };
        if (argument.isViewTable && heap_ != nullptr && bindings_.views == ViewBinding::ByAddress) {
            write(ViewOf(argument).Get(SurfaceStateDescriptor::Address));
        } else if (argument.isViewTable && bindings_.takesHeapOffsets) {
            write(HeapOffsetOf(argument));
        } else {
            base::CopyBytes(ValueOf(argument, argument.size), to);
        }
    }

    // Stores in `places` where the kernel finds each dword of the argument. Skips root parameter 0, which is
    // no argument of the kernel, and descriptor tables, which indirect commands cannot change.
    void NotePlaces(const Argument& argument, u32 place, std::span<u32> places) const {
        if (&argument == bindings_.arguments.data() || argument.isViewTable) return;
        const u32 first = argument.rootOffset / sizeof(u32);
        for (u32 i = 0; i < argument.size / sizeof(u32) && first + i < places.size(); ++i)
            places[first + i] = place + i * sizeof(u32);
    }

    const KernelBindings& bindings_;
    const std::span<const u8> values_;
    const DescriptorHeap* const heap_;
    std::optional<BindingTable> table_;
    bool hasBuffers_ = false;
};

}  // namespace

ComputeKernel BuildComputeBindings(CommandList& list, const ComputePipelineState& pipeline,
                                   ArgumentPlaces wanted) {
    const KernelConstants& constants = pipeline.constants;
    const u64 rootBytes = list.state.ArgumentsOf(PipelineKind::Compute).Values().size();
    const u64 placesStart = base::AlignUp(constants.size, 64);  // after what the walker reads
    const u64 placesBytes = wanted == ArgumentPlaces::Appended ? rootBytes : 0;

    Binder binder(list, *pipeline.compiled.bindings);
    const CommandSpace block = list.memory.constants.Reserve(placesStart + placesBytes, 64);
    const std::span places(reinterpret_cast<u32*>(block.cpu + placesStart), placesBytes / sizeof(u32));
    std::ranges::fill(places, RunTimeParameters::NoPlace);
    std::memset(block.cpu, 0, constants.argumentBytes);
    const u32 argumentBytes = binder.WriteArguments(block.cpu, constants.argumentBytes, places);
    base::CopyBytes({constants.rest.data(), std::min(constants.rest.size(), placesStart - argumentBytes)},
                    block.cpu + argumentBytes);

    ComputeKernel bound = pipeline.kernel;
    bound.walker.Set(CmdComputeWalker::IndirectData, static_cast<u32>(block.gpuAddress));
    bound.descriptor.Set(KernelDescriptor::SharedConstantsLength, argumentBytes / RegisterBytes);
    binder.WriteTableTo(bound.descriptor);
    return bound;
}

}  // namespace BRIVO
