#pragma once

#include <mutex>
#include <optional>
#include <unordered_map>

#include "shader/program.h"

namespace BRIVO {

// The compiled programs of a device that are still in use. An entry is removed with its last user. The map
// must outlive all users.
template <class Record>
class LivePrograms {
  public:
    // Returns the program under `key`, or makes it with `make`. Other threads that need the same program
    // wait. If `make` fails, the next of them tries again.
    template <class Make>
    Program<Record> GetOrMake(u64 key, Make&& make) {
        const std::shared_ptr<Entry> entry = EntryOf(key);
        const std::lock_guard lock(entry->mutex);  // held while `make` runs, so that other threads wait
        if (!entry->program) entry->program = make();
        return {entry->program->record, entry};
    }

    std::optional<Program<Record>> Find(u64 key) {
        const std::shared_ptr<Entry> entry = EntryOf(key);
        const std::lock_guard lock(entry->mutex);
        if (!entry->program) return std::nullopt;
        return Program<Record>{entry->program->record, entry};
    }

  private:
    struct Entry {
        Entry(LivePrograms& ofMap, u64 ofKey) : map(ofMap), key(ofKey) {}
        ~Entry() { map.Forget(key); }

        LivePrograms& map;
        const u64 key;
        std::mutex mutex;  // guards program
        std::optional<Program<Record>> program;
    };

    std::shared_ptr<Entry> EntryOf(u64 key) {
        const std::lock_guard lock(mutex_);
        std::weak_ptr<Entry>& known = entries_[key];
        std::shared_ptr<Entry> entry = known.lock();
        if (entry == nullptr) known = entry = std::make_shared<Entry>(*this, key);
        return entry;
    }

    // Called when an entry is destroyed. A new entry may have taken the key already, and then stays.
    void Forget(u64 key) {
        const std::lock_guard lock(mutex_);
        const auto found = entries_.find(key);
        if (found != entries_.end() && found->second.expired()) entries_.erase(found);
    }

    std::mutex mutex_;  // guards entries_
    std::unordered_map<u64, std::weak_ptr<Entry>> entries_;
};

}  // namespace BRIVO
