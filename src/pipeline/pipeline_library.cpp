#include "pipeline/pipeline_library.h"

#include "base/byte_stream.h"
#include "pipeline/pipeline_blob.h"
#include "pipeline/pipeline_state.h"

namespace BRIVO {

namespace {

struct LibraryRecord {
    u64 handle;  // of the pipeline state that was stored; never read
    u64 offset;  // of its blob in the payload
};

u64 BlobOffsetOf(std::span<const u8> records, std::size_t index) {
    return base::Load<u64>(records.data(), index * sizeof(LibraryRecord) + offsetof(LibraryRecord, offset));
}

}  // namespace

// The blobs themselves are checked only when they are used: most of a large library never is.
PipelineLibrary::PipelineLibrary(std::span<const u8> serialized) {
    if (serialized.empty()) return;
    base::ByteReader reader(serialized);
    const u64 count = reader.Read<u32>();
    const u8* records = reader.Take(count * sizeof(LibraryRecord));
    if (!reader.IsWhole()) throw Exception(E_INVALIDARG);
    records_ = {records, count * sizeof(LibraryRecord)};
    payload_ = serialized.subspan(reader.Position());

    if (count != 0 && payload_.size() < PipelineBlobHeaderBytes) throw Exception(E_INVALIDARG);
    const u64 lastOffset = payload_.size() - PipelineBlobHeaderBytes;
    for (u64 index = 0; index < count; ++index) {
        if (BlobOffsetOf(records_, index) > lastOffset) Throw(E_INVALIDARG);
    }
}

u32 PipelineLibrary::SerializedCount() const {
    return static_cast<u32>(records_.size() / sizeof(LibraryRecord));
}

// The bytes are the application's: they may have changed since the constructor checked them.
std::span<const u8> PipelineLibrary::BlobOf(u32 index) const {
    if (index >= SerializedCount()) return {};
    return payload_.subspan(std::min<u64>(BlobOffsetOf(records_, index), payload_.size()));
}

void PipelineLibrary::Add(u32 index, const HandleRecord* pipeline) {
    if (index < SerializedCount() || added_.contains(index)) return;
    Added entry{reinterpret_cast<u64>(pipeline)};
    if (pipeline != nullptr && pipeline->object != nullptr)
        entry.pipeline = StoredPipeline::Of(ObjectFromHandle<const PipelineState>(pipeline));
    added_.emplace(index, std::move(entry));
}

void PipelineLibrary::RequireAllIndices() const {
    u32 next = SerializedCount();
    for (const auto& [index, entry] : added_) {
        if (index != next++ || !entry.pipeline) throw Exception(E_INVALIDARG);
    }
}

u64 PipelineLibrary::SerializedSize() const {
    RequireAllIndices();
    u64 size = sizeof(u32) + records_.size() + payload_.size();
    for (const auto& [index, entry] : added_)
        size += sizeof(LibraryRecord) + WritePipelineBlob(*entry.pipeline, nullptr);
    return size;
}

u8* PipelineLibrary::Serialize(u8* destination) const {
    RequireAllIndices();
    base::ByteWriter records(destination);
    records.Write(static_cast<u32>(SerializedCount() + added_.size()));
    records.Write(records_.data(), records_.size());

    u8* const payload = destination + records.Position() + added_.size() * sizeof(LibraryRecord);
    u8* end = base::CopyBytes(payload_, payload);
    for (const auto& [index, entry] : added_) {
        records.Write(LibraryRecord{entry.handle, static_cast<u64>(end - payload)});
        end += WritePipelineBlob(*entry.pipeline, end);
    }
    return end;
}

}  // namespace BRIVO
