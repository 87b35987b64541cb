#pragma once

#include <map>
#include <span>

#include "pipeline/stored_pipeline.h"

namespace BRIVO {

// The object behind the handle of a pipeline library: pipeline states by their index. The first ones lie in
// the bytes that it was created from, which the runtime keeps alive; the others were added since. The runtime
// makes one call at a time.
//
// Its serialized form is a count, a record for each index, and a payload that contains the blobs.
class PipelineLibrary {
  public:
    // `serialized` is empty for a new library. Throws E_INVALIDARG if a record or the header of a blob lies
    // outside it.
    explicit PipelineLibrary(std::span<const u8> serialized);

    // The payload from the blob of `index` on. Empty for an index that was not serialized.
    std::span<const u8> BlobOf(u32 index) const;

    // Does nothing if the index is already in use. `pipeline` may be destroyed afterwards.
    void Add(u32 index, const HandleRecord* pipeline);

    // Both throw E_INVALIDARG if any index up to the last one has no pipeline state.
    u64 SerializedSize() const;
    // Returns the end of what it has written.
    u8* Serialize(u8* destination) const;

  private:
    struct Added {
        u64 handle;
        std::optional<StoredPipeline> pipeline;
    };
    u32 SerializedCount() const;
    void RequireAllIndices() const;

    std::span<const u8> records_;
    std::span<const u8> payload_;
    std::map<u32, Added> added_;
};

}  // namespace BRIVO
