#include "sim/shader/bound_memory.h"

#include <algorithm>

namespace sim::shader {

namespace {

using Layout = Declaration::Layout;

constexpr u32 Garbage = 0xDEADBEEF;
constexpr u64 Endless = u64{1} << 48;

Cache CacheOf(const Declaration& declaration) {
    return declaration.registers == RegisterClass::ShaderResource    ? Cache::Textures
           : declaration.registers == RegisterClass::UnorderedAccess ? Cache::DataPort
                                                                     : Cache::Constants;
}

std::string NameOf(const Declaration& declaration) {
    return "tubg"[static_cast<u32>(declaration.registers)] + std::to_string(declaration.number);
}

bool IsTexture(const Declaration& declaration) {
    return declaration.layout == Layout::FloatTexture || declaration.layout == Layout::IntegerTexture;
}

u64 OffsetOf(const Declaration& declaration, BoundMemory::Address address, u32 component) {
    const bool isStructured = declaration.layout == Layout::Structured;
    const u64 offset = isStructured ? u64{address.x} * declaration.stride + address.y : address.x;
    if (offset % sizeof(u32) != 0)
        throw GpuFault("A kernel uses a misaligned offset in " + NameOf(declaration) + ".");
    return offset + component * sizeof(u32);
}

}  // namespace

BoundMemory::BoundMemory(const DispatchMemory& dispatch, const Program& program,
                         std::vector<RegisterRange> ranges)
    : dispatch_(dispatch),
      declarations_(program.declarations),
      ranges_(std::move(ranges)),
      views_(declarations_.size()),
      shared_(declarations_.size()) {
    u64 sharedBytes = 0;
    for (u32 i = 0; i < declarations_.size(); ++i) {
        if (declarations_[i].registers != RegisterClass::GroupShared) continue;
        sharedBytes += declarations_[i].size;
        if (sharedBytes > dispatch.LocalMemoryBytes())
            throw GpuFault("A kernel needs more group-shared memory than its descriptor grants.");
        shared_[i].resize(declarations_[i].size / sizeof(u32));
    }
}

void BoundMemory::StartGroup() {
    for (std::vector<u32>& dwords : shared_) std::ranges::fill(dwords, Garbage);
}

Vector BoundMemory::Load(u32 memory, Address address, u32 mask) {
    const Declaration& declaration = declarations_[memory];
    if (IsTexture(declaration)) return ViewOf(memory).LoadTexel(address.x, address.y);
    const bool isShared = declaration.registers == RegisterClass::GroupShared;
    Vector value{};
    for (u32 i = 0; i < 4; ++i) {
        if (!base::Bit(mask, i)) continue;
        const u64 offset = OffsetOf(declaration, address, i);
        value[i] = isShared ? SharedDword(memory, offset) : ViewOf(memory).LoadDword(offset);
    }
    return value;
}

void BoundMemory::Store(u32 memory, Address address, u32 mask, const Vector& value) {
    const Declaration& declaration = declarations_[memory];
    if (IsTexture(declaration)) return ViewOf(memory).StoreTexel(address.x, address.y, value);
    for (u32 i = 0; i < 4; ++i) {
        if (!base::Bit(mask, i)) continue;
        const u64 offset = OffsetOf(declaration, address, i);
        if (declaration.registers == RegisterClass::GroupShared) {
            SharedDword(memory, offset) = value[i];
        } else {
            ViewOf(memory).StoreDword(offset, value[i]);
        }
    }
}

u32 BoundMemory::ElementCount(u32 memory) {
    return static_cast<u32>(ViewOf(memory).Size() / declarations_[memory].stride);
}

Vector BoundMemory::TextureSize(u32 memory) {
    const SurfaceView& view = ViewOf(memory);
    return {view.TexelsWide(), view.TexelsHigh(), 0, Garbage};
}

u32& BoundMemory::SharedDword(u32 memory, u64 offset) {
    if (offset / sizeof(u32) >= shared_[memory].size())
        throw GpuFault("A kernel accesses an address outside its group-shared memory " +
                       NameOf(declarations_[memory]) + ".");
    return shared_[memory][offset / sizeof(u32)];
}

const SurfaceView& BoundMemory::ViewOf(u32 memory) {
    if (views_[memory]) return *views_[memory];
    const Declaration& declaration = declarations_[memory];
    const SurfaceView& view = views_[memory].emplace(Find(declaration));
    const ElementFormat* format = IsTexture(declaration) ? view.Format() : nullptr;
    if (format != nullptr && format->IsInteger() != (declaration.layout == Layout::IntegerTexture))
        throw GpuFault("A kernel reads floats as integers, or integers as floats, in " + NameOf(declaration) +
                       ".");
    return view;
}

SurfaceView BoundMemory::Find(const Declaration& declaration) const {
    const auto range = std::ranges::find_if(ranges_, [&](const RegisterRange& candidate) {
        return candidate.registers == declaration.registers && candidate.space == declaration.space &&
               declaration.number >= candidate.first &&
               declaration.number - candidate.first < candidate.count;
    });
    if (range == ranges_.end())
        throw GpuFault("A kernel uses " + NameOf(declaration) + ", which its root signature lacks.");
    const Cache cache = CacheOf(declaration);
    GpuMemory& memory = dispatch_.memory.Through(cache);
    if (range->place == RegisterRange::Place::Constants)
        return {memory, dispatch_.AddressOfConstants(range->argument, range->size), range->size};
    if (range->place == RegisterRange::Place::Address)
        return {memory, dispatch_.Constant<u64>(range->argument), Endless};
    const u64 descriptor = u64{range->firstDescriptor} + declaration.number - range->first;
    return dispatch_.ViewNamed(dispatch_.Constant<u32>(range->argument), cache, descriptor);
}

}  // namespace sim::shader
