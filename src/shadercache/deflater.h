#pragma once

#include <zlib.h>

#include <span>
#include <vector>

#include "base/types.h"

namespace ShaderCache {

// Compresses one entry after the other. It keeps its working memory: allocating that takes longer than
// compressing an entry.
class Deflater {
  public:
    Deflater();
    Deflater(const Deflater&) = delete;
    Deflater& operator=(const Deflater&) = delete;
    ~Deflater();

    // Appends the zlib stream of `data` to `out`.
    void Append(std::span<const u8> data, std::vector<u8>& out);

  private:
    z_stream stream_ = {};
};

}  // namespace ShaderCache
