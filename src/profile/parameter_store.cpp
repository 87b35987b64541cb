#include "profile/parameter_store.h"

#include <algorithm>

#include "base/text.h"
#include "platform/crypto.h"
#include "platform/registry.h"
#include "platform/settings.h"

namespace BRIVO {

namespace {

using platform::RegistryKey;
using platform::RegistryRoot;
using platform::RegistryValue;

constexpr std::size_t LongestKeyPath = 259;

std::string MakeDailApplicationKey(std::string_view application) {
    return base::Lower(application) + "dx12" + "64bit";
}

// Decrypts a name or a value of the store. Both are stored as Base64 of encrypted text.
std::string DecryptDailString(std::string_view encoded) {
    const auto sealed = platform::DecodeBase64(encoded);
    return sealed ? platform::OpenSealedText("DailStoreKey", *sealed) : std::string();
}

// Opens the application's key. If there are several, only the first counts.
std::optional<RegistryKey> OpenApplicationKey(std::string_view application, bool discrete) {
    const std::string root = discrete ? "SOFTWARE\\ORVEX\\ZRDX\\DAIL\\" : "SOFTWARE\\ORVEX\\VRDX\\DAIL\\";
    const auto store = RegistryKey::Open(RegistryRoot::CurrentUser, root);
    if (!store) return std::nullopt;
    const auto subkey =
        std::ranges::find(store->Subkeys(), MakeDailApplicationKey(application), DecryptDailString);
    if (subkey == store->Subkeys().end()) return std::nullopt;
    const std::string path = root + *subkey + '\\';
    if (path.size() > LongestKeyPath) return std::nullopt;
    return RegistryKey::Open(RegistryRoot::CurrentUser, path);
}

}  // namespace

DailParameters::DailParameters(std::string_view application, bool discrete) {
    const auto key = OpenApplicationKey(application, discrete);
    if (!key) return;
    for (const RegistryValue& value : key->Values()) {
        if (value.type != platform::RegistryType::Text || value.data.empty()) continue;
        parameters_.push_back({DecryptDailString(value.name), {value.data.begin(), value.data.end()}});
    }
}

std::string DailParameters::ReadDailParameter(std::string_view name) const {
    const auto parameter = std::ranges::find(parameters_, name, &Parameter::name);
    return parameter != parameters_.end() ? DecryptDailString(parameter->sealedText) : std::string();
}

}  // namespace BRIVO
