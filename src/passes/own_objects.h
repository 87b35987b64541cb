#pragma once

#include <memory>
#include <span>
#include <vector>

#include "passes/client.h"

namespace BRIVO::passes {

// A resource in a heap of its own.
struct Committed {
    Handle heap;
    Handle resource;

    ddi::TypedHandle Memory() const { return {heap, ddi::HandleType::Heap}; }
};

// The objects that a pass has made for a device or for an image. The runtime never sees them, so this class
// also owns their private memory. They are evicted together, then destroyed, the newest first. The functions
// that create objects throw if they fail.
class OwnObjects {
  public:
    explicit OwnObjects(const Client& client) : client_(client) {}
    ~OwnObjects();
    OwnObjects(const OwnObjects&) = delete;
    OwnObjects& operator=(const OwnObjects&) = delete;

    // What the kernels of a pass can access: a descriptor table of views to write and then of views to read,
    // and `constants` root constants in b0.
    struct Bindings {
        u32 writtenViews;
        u32 readViews;
        u32 constants = 0;
    };
    enum RootParameter : u32 { Table, Constants };
    Handle CreateRootSignature(Bindings bindings);
    Handle CreatePipeline(Handle rootSignature, std::span<const u32> code);
    Handle CreateDispatchSignature();
    Handle CreateViewHeap(u32 count);
    Committed CreateTexture(ddi::Format format, u32 width, u32 height);
    Committed CreateBuffer(u64 size);
    Committed CreateZeroedBuffer(u64 size);

    // Adds a group of objects that one call makes resident.
    void AddResidencyGroup(std::initializer_list<ddi::TypedHandle> objects) { groups_.emplace_back(objects); }
    // Call this before each use. After a failure, the next call continues with what is missing.
    [[nodiscard]] bool MakeResident() noexcept;

  private:
    struct Object {
        std::unique_ptr<u64[]> memory;
        DestroySlot destroy{};
        Handle resource = nullptr;  // if this is a heap, the resource in it; both are destroyed together
        bool exists = false;

        Handle Own() const { return reinterpret_cast<Handle>(memory.get()); }
    };

    Object& Add(std::size_t privateSize, DestroySlot destroy);
    template <class Description>
    Handle Create(SizeSlot size, CreateSlot<Description> create, DestroySlot destroy,
                  const Description& description);
    Committed CreateCommitted(ddi::HeapDescription heap, ddi::ResourceDescription resource);
    void Destroy(const Object& object) const;

    const Client& client_;
    std::vector<Object> objects_;
    std::vector<std::vector<ddi::TypedHandle>> groups_;
    std::size_t residentGroups_ = 0;
};

}  // namespace BRIVO::passes
