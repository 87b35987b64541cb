#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto.h"
#include "platform/module.h"

namespace platform {

// A file that the machine's catalogue of signatures vouches for. What was checked is what gets loaded,
// whatever happens to the file in between.
class PLATFORM_API SignedFile {
  public:
    // Nothing for a file that is missing, that nobody signed or that changed since.
    static std::optional<SignedFile> Open(std::string_view path);

    // The subject of the signer's certificate: its parts in order, separated by ", ".
    const std::string& Signer() const { return signer_; }
    Module Load() const;

  private:
    std::vector<u8> content_;
    Digest digest_;
    std::string signer_;
};

}  // namespace platform
