#include "shadercache/deflater.h"

#include <limits>
#include <new>

#include "shadercache/errors.h"

namespace ShaderCache {

Deflater::Deflater() {
    constexpr int Fastest = 1;
    if (deflateInit(&stream_, Fastest) != Z_OK) throw std::bad_alloc();
}

Deflater::~Deflater() {
    deflateEnd(&stream_);
}

void Deflater::Append(std::span<const u8> data, std::vector<u8>& out) {
    const std::size_t start = out.size(), bound = deflateBound(&stream_, data.size());
    if (bound > std::numeric_limits<uInt>::max()) throw SerializationErrorCompressionException();
    out.resize(start + bound);
    stream_.next_in = const_cast<Bytef*>(data.data());
    stream_.avail_in = static_cast<uInt>(data.size());
    stream_.next_out = &out[start];
    stream_.avail_out = static_cast<uInt>(bound);
    const bool isComplete = deflate(&stream_, Z_FINISH) == Z_STREAM_END;
    out.resize(start + stream_.total_out);
    deflateReset(&stream_);
    if (!isComplete) throw SerializationErrorCompressionException();
}

}  // namespace ShaderCache
