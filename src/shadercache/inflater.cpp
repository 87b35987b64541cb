#include "shadercache/inflater.h"

#include <algorithm>
#include <limits>
#include <new>

#include "shadercache/errors.h"

namespace ShaderCache {

namespace {

// No stream holds more than about a thousand times its own length: a larger size is damaged.
bool IsPossible(u64 streamSize, u64 size) {
    constexpr u64 BestRatio = 1100, Slack = 64;
    return std::max(streamSize, size) <= std::numeric_limits<uInt>::max() &&
           size <= streamSize * BestRatio + Slack;
}

}  // namespace

Inflater::Inflater() {
    if (inflateInit(&stream_) != Z_OK) throw std::bad_alloc();
}

Inflater::~Inflater() {
    inflateEnd(&stream_);
}

Buffer Inflater::Uncompress(std::span<const u8> stream, u64 size) {
    if (!IsPossible(stream.size(), size)) throw SerializationErrorUncompressException();
    Buffer data(size);
    if (size == 0) return data;
    inflateReset(&stream_);
    stream_.next_in = const_cast<Bytef*>(stream.data());
    stream_.avail_in = static_cast<uInt>(stream.size());
    stream_.next_out = data.Data();
    stream_.avail_out = static_cast<uInt>(size);
    if (inflate(&stream_, Z_FINISH) != Z_STREAM_END || stream_.avail_in != 0 || stream_.avail_out != 0)
        throw SerializationErrorUncompressException();
    return data;
}

}  // namespace ShaderCache
