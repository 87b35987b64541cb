#pragma once

#include <mutex>

namespace BRIVO {

class Resource;

// What command lists keep of an image until they record its passes. The application may destroy it before.
class PresentedImage {
  public:
    explicit PresentedImage(const Resource& image) : image_(&image) {}

    // Calls `use` with the image, which cannot go meanwhile; does nothing when it is gone.
    template <class Use>
    void UseIfAlive(const Use& use) const {
        const std::lock_guard lock(mutex_);
        if (image_ != nullptr) use(*image_);
    }
    // Returns when nobody uses it any more.
    void Forget() {
        const std::lock_guard lock(mutex_);
        image_ = nullptr;
    }

  private:
    mutable std::mutex mutex_;  // guards image_, and the image behind it while it is used
    const Resource* image_;
};

}  // namespace BRIVO
