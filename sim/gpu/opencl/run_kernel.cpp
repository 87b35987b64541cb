#include "sim/gpu/opencl/run_kernel.h"

#include <sys/mman.h>

#include <mutex>

#include "sim/gpu/opencl/buffer_accesses.h"
#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

namespace {

// Only the pages that are used take memory.
u8* Stacks() {
    static void* const stacks = mmap(nullptr, MaxWorkItems * StackBytes, PROT_READ | PROT_WRITE,
                                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (stacks == MAP_FAILED) throw GpuFault("The host has no room for the stacks of work-items.");
    return static_cast<u8*>(stacks);
}

class KernelRun {
  public:
    explicit KernelRun(const DispatchMemory& found)
        : found_(found),
          memory_(found.memory),
          dispatch_(found.dispatch),
          walker_(*dispatch_.command),
          kernel_(memory_.Through(Cache::Instructions).Load<KernelBinary>(found.CodeAddress())),
          sharedBytes_((dispatch_.descriptor[7] & 0xFF) * RegisterBytes),
          threadBytes_((dispatch_.descriptor[5] >> 16) * RegisterBytes),
          threadCount_(dispatch_.descriptor[6] & 0x3FF) {
        ReadConstants();
        FindWorkItems();
        for (u32 i = 0; i < kernel_.argumentCount; ++i) Pass(kernel_.arguments[i]);
    }

    void RunGroups() {
        // Only one dispatch runs at a time: they all use the same stacks, and each kernel has only one copy
        // of its local memory.
        static std::mutex mutex;
        const std::lock_guard lock(mutex);
        auto* runWorkGroup = FindInLibrary<RunWorkGroupEntry>(kernel_.library, "RunWorkGroup");
        if (FindInLibrary<LocalMemoryBytesEntry>(kernel_.library, "LocalMemoryBytes")() >
            found_.LocalMemoryBytes())
            Fail("its descriptor grants it too little local memory");
        launch_.stacks = Stacks();
        std::copy_n(dispatch_.groups, 3, launch_.groupCount);
        auto& [x, y, z] = launch_.groupId;
        for (z = 0; z < dispatch_.groups[2]; ++z) {
            for (y = 0; y < dispatch_.groups[1]; ++y) {
                for (x = 0; x < dispatch_.groups[0]; ++x) {
                    const KernelFault fault = runWorkGroup(&launch_);
                    if (fault.kind != KernelFault::None) Fail(Describe(fault));
                }
            }
        }
        for (const BufferAccesses& buffer : accesses_) buffer.PassOn(memory_.Through(Cache::DataPort));
    }

  private:
    [[noreturn]] void Fail(const std::string& what) const {
        throw GpuFault("The kernel of the dispatch at " + Hex(walker_.address) + ": " + what + ".");
    }

    void ReadConstants() {
        constants_.resize(sharedBytes_ + threadCount_ * threadBytes_);
        memory_.Through(Cache::Constants)
            .Read(found_.AddressOfConstants(0, constants_.size()), constants_.data(), constants_.size());
    }

    template <class T>
    T Constant(u32 offset, u32 end) const {
        if (offset + sizeof(T) > end) Fail("it reads past the end of its constants");
        return base::Load<T>(constants_.data(), offset);
    }

    u32 LocalId(u32 thread, u32 lane, u32 dimension) const {
        const u32 start = sharedBytes_ + thread * threadBytes_, end = start + threadBytes_;
        if (kernel_.itemsPerThread == 1) return Constant<u32>(start + dimension * 4, end);
        const u32 rowBytes = std::max(kernel_.itemsPerThread * 2, RegisterBytes);
        return Constant<u16>(start + dimension * rowBytes + lane * 2, end);
    }

    // The walker says how many threads a group has, and which lanes of the last one run.
    void FindWorkItems() {
        if (threadCount_ != (walker_[4] >> 8 & 0x3F) + 1)
            Fail("walker and descriptor have different thread counts");
        for (u32 thread = 0; thread < threadCount_; ++thread) {
            const u32 mask = thread + 1 == threadCount_ ? walker_[14] : ~0u;
            for (u32 lane = 0; lane < kernel_.itemsPerThread && base::Bit(mask, lane); ++lane) {
                items_.push_back(
                    {{LocalId(thread, lane, 0), LocalId(thread, lane, 1), LocalId(thread, lane, 2)}, thread});
            }
        }
        if (items_.size() != kernel_.ItemCount()) Fail("its groups have another size than the walker's");
        launch_.items = items_.data();
        launch_.itemCount = kernel_.ItemCount();
        launch_.subGroupSize = kernel_.itemsPerThread;
        std::copy_n(kernel_.localSize, 3, launch_.localSize);
    }

    SurfaceView FindBuffer(const KernelArgument& argument) {
        if (kernel_.addressing == Addressing::Stateless) {
            const u64 address = Constant<u64>(argument.offset, sharedBytes_) & 0xFFFF'FFFF'FFFF;
            return {memory_, address, address != 0 ? memory_.Reach(address).size : 0};
        }
        const u32 table = (dispatch_.descriptor[4] & 0xFFE0) * 2;
        if (kernel_.addressing == Addressing::BindingTable && table != 0) {
            const GpuBase states = dispatch_.bases.surfaceState;
            GpuMemory& cache = memory_.Through(Cache::State);
            const u32 entry = cache.Load<u32>(states + table + launch_.bufferCount * sizeof(u32));
            return {memory_, cache.Load<std::array<u32, 16>>(states + (entry & ~63u))};
        }
        return found_.ViewNamed(Constant<u32>(argument.offset, sharedBytes_), Cache::DataPort);
    }

    // Adds the buffer to the launch, and returns the kernel's pointer to it.
    u64 Bind(const SurfaceView& buffer) {
        HostRange range{};
        if (buffer.Size() != 0) {
            const GpuMemory::Run run = memory_.Reach(buffer.Address());
            if (run.memory == nullptr || run.size < buffer.Size())
                Fail("the buffer at " + Hex(buffer.Address()) + " is not contiguous in memory");
            range = {reinterpret_cast<u64>(run.memory), buffer.Size()};
        }
        launch_.notes[launch_.bufferCount] = accesses_.emplace_back(buffer.Address(), range).Notes();
        launch_.buffers[launch_.bufferCount++] = range;
        return range.start;
    }

    u64 ValueOf(const KernelArgument& argument) {
        if (argument.kind == KernelArgument::Buffer) return Bind(FindBuffer(argument));
        return argument.size == sizeof(u64) ? Constant<u64>(argument.offset, sharedBytes_)
                                            : Constant<u32>(argument.offset, sharedBytes_);
    }

    void Pass(const KernelArgument& argument) {
        HostArguments& host = launch_.arguments;
        const u64 value = ValueOf(argument);
        const bool isReal = argument.kind == KernelArgument::Real;
        if (isReal && realCount_ < std::size(host.reals)) {
            host.reals[realCount_++] = std::bit_cast<double>(value);
        } else if (!isReal && integerCount_ < std::size(host.integers)) {
            host.integers[integerCount_++] = value;
        } else {
            host.stack.words[stackCount_++] = value;
        }
    }

    // Describes an access by the buffer that is closest to it.
    std::string DescribeAccess(HostRange access) const {
        const std::string bytes = std::to_string(access.size) + " bytes ";
        std::string place = "outside its memory";
        u64 minDistance = u64{1} << 35;
        for (u32 i = 0; i < launch_.bufferCount; ++i) {
            const HostRange buffer = launch_.buffers[i];
            const i64 offset = static_cast<i64>(access.start - buffer.start);
            const u64 distance = offset < 0 ? -offset : offset - std::min<u64>(offset, buffer.size);
            if (distance >= minDistance) continue;
            minDistance = distance;
            place = "at offset " + std::to_string(offset) + " of buffer " + std::to_string(i) +
                    ", which has " + std::to_string(buffer.size);
        }
        return bytes + place;
    }

    std::string Describe(const KernelFault& fault) const {
        const auto triple = [](const u32(&id)[3]) {
            return "(" + std::to_string(id[0]) + ", " + std::to_string(id[1]) + ", " + std::to_string(id[2]) +
                   ")";
        };
        const std::string who =
            "item " + triple(items_[fault.item].localId) + " of group " + triple(launch_.groupId);
        switch (fault.kind) {
            case KernelFault::Read:
                return who + " reads " + DescribeAccess(fault.access);
            case KernelFault::Write:
                return who + " writes " + DescribeAccess(fault.access);
            case KernelFault::NoSuchItem:
                return who + " reads the value of an item that does not exist";
            default:
                return who + " does not reach the barrier at which the others wait";
        }
    }

    const DispatchMemory& found_;
    GpuMemory& memory_;
    const Dispatch& dispatch_;
    const Command& walker_;
    const KernelBinary kernel_;
    const u32 sharedBytes_;  // of the constants that all threads share
    const u32 threadBytes_;  // of the constants of each thread: its local IDs
    const u32 threadCount_;

    std::vector<u8> constants_;
    std::vector<WorkItemPlace> items_;
    std::vector<BufferAccesses> accesses_;  // one for each buffer
    Launch launch_{};
    u32 integerCount_ = 0, realCount_ = 0, stackCount_ = 0;
};

}  // namespace

void RunCompiledKernel(const DispatchMemory& found) {
    KernelRun(found).RunGroups();
}

}  // namespace sim::opencl
