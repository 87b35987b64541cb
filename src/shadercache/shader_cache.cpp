#include "shadercache/shader_cache.h"

#include "shadercache/errors.h"

namespace ShaderCache {

std::future<bool> Ready(bool result) {
    std::promise<bool> promise;
    promise.set_value(result);
    return promise.get_future();
}

IShaderCache::IShaderCache(const ShaderCacheConfig& config)
    : config_(config), statistics_(config.StatisticsEnabled) {
    if (config.ExecutionMode == ExecutionMode::Queued) queue_.emplace(CommandQueue::Timeouts());
}

bool IShaderCache::Initialize(const std::string& applicationName,
                              const std::optional<std::string>& rootFolder) {
    return FalseWhenItThrows([&] { return DoInitialize(applicationName, rootFolder); });
}

bool IShaderCache::IsAvailable() const {
    return FalseWhenItThrows([&] { return DoIsAvailable(); });
}

bool IShaderCache::Find(const Key& key, Buffer& data) {
    return FalseWhenItThrows([&] {
        return statistics_.Measure(ShaderCacheStatistics::Operation::Find, [&] { return DoFind(key, data); });
    });
}

template <class Operation>
std::future<bool> IShaderCache::Run(Operation operation) {
    if (!queue_) return Ready(FalseWhenItThrows(operation));
    try {
        return queue_->EnqueueCommand(std::move(operation));
    } catch (...) {
        return Ready(false);
    }
}

std::future<bool> IShaderCache::Store(const Key& key, Buffer data) {
    return Run([this, key, data = std::move(data)]() mutable {
        return statistics_.Measure(ShaderCacheStatistics::Operation::Store,
                                   [&] { return DoStore(key, std::move(data)); });
    });
}

std::future<bool> IShaderCache::Update(const Key& key, Buffer data) {
    return Run([this, key, data = std::move(data)]() mutable { return DoUpdate(key, std::move(data)); });
}

std::future<bool> IShaderCache::MarkForEviction(const Key& key) {
    return Run([this, key] { return DoMarkForEviction(key); });
}

std::future<bool> IShaderCache::QueueForUpdate(const Key& key) {
    return Run([this, key] { return DoQueueForUpdate(key); });
}

std::future<bool> IShaderCache::MarkForUpdate() {
    return Run([this] { return DoMarkForUpdate(); });
}

void IShaderCache::WaitUntilQueueDrained() {
    if (queue_) queue_->WaitUntilDrained();
}

}  // namespace ShaderCache
