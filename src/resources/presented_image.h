#pragma once

#include <mutex>

namespace BRIVO {

class Resource;

// A command list's reference to an image until it records the image's passes. The application may destroy the
// image before that.
class PresentedImage {
  public:
    explicit PresentedImage(const Resource& image) : image_(&image) {}

    // Calls `use` with the image, which cannot be destroyed meanwhile. Does nothing if it is destroyed
    // already.
    template <class Use>
    void UseIfAlive(const Use& use) const {
        const std::lock_guard lock(mutex_);
        if (image_ != nullptr) use(*image_);
    }
    // Waits until the image is not in use, then drops the reference.
    void Forget() {
        const std::lock_guard lock(mutex_);
        image_ = nullptr;
    }

  private:
    mutable std::mutex mutex_;  // guards image_, and keeps the image alive while it is used
    const Resource* image_;
};

}  // namespace BRIVO
