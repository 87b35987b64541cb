#pragma once

#include <zlib.h>

#include <span>

#include "shadercache/buffer.h"

namespace ShaderCache {

// Inflates one zlib stream after the other. The constructor allocates the working memory, so that a shortage
// of memory is never taken for a damaged stream.
class Inflater {
  public:
    Inflater();
    Inflater(const Inflater&) = delete;
    Inflater& operator=(const Inflater&) = delete;
    ~Inflater();

    // Throws unless the whole stream inflates to exactly `size` bytes. Ignores the stream if `size` is 0.
    Buffer Uncompress(std::span<const u8> stream, u64 size);

  private:
    z_stream stream_ = {};
};

}  // namespace ShaderCache
