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

// Names and values alike are stored as Base64 of sealed text.
std::string DecryptDailString(std::string_view encoded) {
    const auto sealed = platform::DecodeBase64(encoded);
    return sealed ? platform::OpenSealedText("DailStoreKey", *sealed) : std::string();
}

std::string_view TextOf(const RegistryValue& value) {
    return {reinterpret_cast<const char*>(value.data.data()), value.data.size()};
}

}  // namespace

std::string ReadDailParameter(std::string_view application, std::string_view parameter, bool discrete) {
    const std::string root = discrete ? "SOFTWARE\\ORVEX\\ZRDX\\DAIL\\" : "SOFTWARE\\ORVEX\\VRDX\\DAIL\\";
    const auto store = RegistryKey::Open(RegistryRoot::CurrentUser, root);
    if (!store) return {};

    const std::string wanted = MakeDailApplicationKey(application);
    const auto subkey = std::ranges::find(store->Subkeys(), wanted, DecryptDailString);
    if (subkey == store->Subkeys().end()) return {};
    const std::string path = root + *subkey + '\\';
    if (path.size() > LongestKeyPath) return {};

    const auto parameters = RegistryKey::Open(RegistryRoot::CurrentUser, path);
    if (!parameters) return {};
    for (const RegistryValue& value : parameters->Values()) {
        if (value.type == platform::RegistryType::Text && DecryptDailString(value.name) == parameter) {
            return DecryptDailString(TextOf(value));
        }
    }
    return {};
}

}  // namespace BRIVO
