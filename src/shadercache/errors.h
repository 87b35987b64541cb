#pragma once

#include <stdexcept>

// The exceptions of the disk cache. They never reach the driver, which sees a miss instead.

namespace ShaderCache {

struct SerializableStructureException : std::runtime_error {
    using runtime_error::runtime_error;
};
struct DeserializationErrorException : SerializableStructureException {
    using SerializableStructureException::SerializableStructureException;
};
struct SerializationErrorCompressionException : SerializableStructureException {
    SerializationErrorCompressionException() : SerializableStructureException("Failed to compress.") {}
};
struct SerializationErrorUncompressException : SerializableStructureException {
    SerializationErrorUncompressException() : SerializableStructureException("Failed to uncompress.") {}
};

struct CacheFileException : std::runtime_error {
    using runtime_error::runtime_error;
};
struct CacheFileOpeningFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};
struct CacheFileSharedOpeningFailedException : CacheFileOpeningFailedException {
    using CacheFileOpeningFailedException::CacheFileOpeningFailedException;
};
struct CacheFileReadFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};
struct CacheFileWriteFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};
struct CacheFileFullException : CacheFileWriteFailedException {
    using CacheFileWriteFailedException::CacheFileWriteFailedException;
};

struct ShaderCacheFileBackedException : std::runtime_error {
    using runtime_error::runtime_error;
};
struct ShaderCacheFileBackedCorruptedCacheFileException : ShaderCacheFileBackedException {
    ShaderCacheFileBackedCorruptedCacheFileException() : ShaderCacheFileBackedException("") {}
};

template <class Operation>
bool FalseWhenItThrows(Operation&& operation) {
    try {
        return operation();
    } catch (...) {
        return false;
    }
}

}  // namespace ShaderCache
