#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/crypto.h"
#include "platform/module.h"

namespace platform {

// A file with a signature in the machine's catalogue. `Load` uses the content that was checked, even if the
// file has changed since.
class PLATFORM_API SignedFile {
  public:
    // None if the file is missing, not signed, or changed after it was signed.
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
