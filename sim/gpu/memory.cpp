#include "sim/gpu/memory.h"

#include <algorithm>
#include <cstdio>

namespace sim {

std::string Hex(u64 value) {
    char text[24];
    std::snprintf(text, sizeof text, "0x%llX", static_cast<unsigned long long>(value));
    return text;
}

template <class Copy>
void GpuMemory::ForEachRun(u64 address, std::size_t size, Copy&& copy) {
    for (std::size_t done = 0; done < size;) {
        const Run run = Reach(address + done);
        const std::size_t part = std::min<u64>(run.size, size - done);
        copy(run.memory, done, part);
        done += part;
    }
}

void GpuMemory::Read(u64 address, void* data, std::size_t size) {
    ForEachRun(address, size, [&](const u8* memory, std::size_t done, std::size_t part) {
        u8* destination = static_cast<u8*>(data) + done;
        if (memory != nullptr) {
            NoteRead(address + done, memory, part);
            std::memcpy(destination, memory, part);
        } else {
            std::memset(destination, 0, part);
        }
    });
}

void GpuMemory::Write(u64 address, const void* data, std::size_t size) {
    ForEachRun(address, size, [&](u8* memory, std::size_t done, std::size_t part) {
        if (memory == nullptr) return;
        const u8* source = static_cast<const u8*>(data) + done;
        NoteWrite(address + done, memory, part, source);
        std::memcpy(memory, source, part);
    });
}

}  // namespace sim
