#include "pipeline/state_object.h"

#include <span>
#include <string_view>

#include "base/word_list.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

namespace {

u64 HashString(const char16_t* text) {
    const std::u16string_view characters = text != nullptr ? text : u"";
    if (characters.empty()) return 0;
    HashChain chain;
    chain.HashBytes(characters.data(), characters.size() * sizeof(char16_t));
    return chain.Value();
}

// Continues the hash `seed` with values of 32 and 64 bits. Splitting them over two calls changes the hash.
template <class... Values>
u64 HashValues(u64 seed, Values... values) {
    base::WordList words;
    (words.Add(&values, 1), ...);
    return words.HashWords(seed);
}

template <class T>
std::span<const T> RequireArray(const T* items, u32 count) {
    return {count != 0 ? Require(items) : items, count};
}

u64 HashExports(u64 seed, const ddi::ExportList& list) {
    base::WordList words;
    for (const ddi::ExportDescription& each : RequireArray(list.exports, list.count)) {
        words.Add64(HashString(each.name));
        words.Add64(HashString(each.rename));
        words.Add64(each.flags);
    }
    return words.HashWords(HashValues(seed, list.count));
}

u64 HashPart(u64 seed, const HandleRecord* signature) {
    return HashValues(
        seed, signature != nullptr ? ObjectFromHandle<const RootSignature>(signature).SignatureHash() : 0);
}

u64 HashPart(u64 seed, const ddi::ShaderLibraryDescription& library) {
    const u32* code = Require(library.code);
    return HashExports(HashWords(code, code[1], seed), library.exports);
}

u64 HashPart(u64 seed, const ddi::ExistingCollectionDescription& existing) {
    const auto& collection = ObjectFromHandle<const StateObjectRecord>(existing.collection);
    return HashExports(HashValues(seed, collection.descriptionHash), existing.exports);
}

u64 HashPart(u64 seed, const ddi::HitGroupDescription& group) {
    return HashValues(seed, HashString(group.name), u64{group.type}, HashString(group.anyHit),
                      HashString(group.closestHit), HashString(group.intersection), u64{group.flags});
}

u64 HashPart(u64 seed, const ddi::RayTracingPipelineConfiguration& configuration, ddi::DdiVersion version) {
    const u32 flags = version.HasRayTracingPipelineFlags() ? configuration.flags : 0;
    return HashValues(seed, configuration.maxRecursionDepth, flags);
}

u64 HashPart(u64 seed, const ddi::ShaderExportSummaryDescription& summary) {
    u64 hash = HashValues(seed, summary.count);
    for (const auto& each : RequireArray(summary.exports, summary.count)) {
        hash = HashValues(hash, HashString(each.names[0]), HashString(each.names[1]),
                          u64{each.subobjectCount}, u64{0}, u64{each.flags});
    }
    return HashValues(hash, summary.flags);
}

template <class Description>
const Description& DescribedBy(const ddi::StateSubobject& subobject) {
    return *static_cast<const Description*>(Require(subobject.description));
}

u64 HashSubobject(const ddi::StateSubobject& subobject, ddi::DdiVersion version) {
    using enum ddi::StateSubobject::Type;
    const u64 seed = HashValues(0, subobject.type);
    switch (subobject.type) {
        case Configuration:
            return HashValues(seed, DescribedBy<u32>(subobject));
        case GlobalRootSignature:
        case LocalRootSignature:
            return HashPart(seed, DescribedBy<const HandleRecord*>(subobject));
        case ShaderLibrary:
            return HashPart(seed, DescribedBy<ddi::ShaderLibraryDescription>(subobject));
        case ExistingCollection:
            return HashPart(seed, DescribedBy<ddi::ExistingCollectionDescription>(subobject));
        case ShaderConfiguration:
            return HashValues(seed, DescribedBy<ddi::RayTracingShaderConfiguration>(subobject));
        case PipelineConfiguration:
            return HashPart(seed, DescribedBy<ddi::RayTracingPipelineConfiguration>(subobject), version);
        case HitGroup:
            return HashPart(seed, DescribedBy<ddi::HitGroupDescription>(subobject));
        case ShaderExportSummary:
            return HashPart(seed, DescribedBy<ddi::ShaderExportSummaryDescription>(subobject));
        case NodeMask:
            break;
    }
    return seed;
}

}  // namespace

u64 HashStateObjectDesc(const ddi::StateObjectDescription& description, ddi::DdiVersion version) {
    base::WordList hashes;
    for (const ddi::StateSubobject& subobject :
         RequireArray(description.subobjects, description.subobjectCount))
        hashes.Add64(HashSubobject(subobject, version));
    return hashes.HashWords(HashValues(HashValues(0, description.type), description.subobjectCount));
}

u64 HashAddToStateObjectDesc(const ddi::AddToStateObjectArguments& arguments, ddi::DdiVersion version) {
    const auto* grown = ObjectIfCreated<const StateObjectRecord>(Require(arguments.grownFrom));
    return HashValues(HashStateObjectDesc(arguments.addition, version),
                      grown != nullptr ? grown->descriptionHash : 0);
}

}  // namespace BRIVO
