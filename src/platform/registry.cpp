#include "platform/registry.h"

#include <algorithm>

#include "base/bytes.h"
#include "platform/machine.h"

namespace platform {

std::optional<RegistryKey> RegistryKey::Open(RegistryRoot root, std::string_view path) {
    return WithMachine([&](const Machine& m) -> std::optional<RegistryKey> {
        const auto found = m.registry.find(RegistryPath(root, path));
        if (found == m.registry.end()) return std::nullopt;
        RegistryKey key;
        key.subkeys_ = found->second.subkeys;
        key.values_ = found->second.values;
        return key;
    });
}

const RegistryValue* RegistryKey::Find(std::string_view name) const {
    const auto found = std::find_if(values_.begin(), values_.end(), [&](const RegistryValue& value) {
        return base::SameInAnyCase(value.name, name);
    });
    return found != values_.end() ? &*found : nullptr;
}

std::optional<u32> RegistryKey::Dword(std::string_view name) const {
    const RegistryValue* value = Find(name);
    if (value == nullptr || value->type != RegistryType::Dword || value->data.size() != 4)
        return std::nullopt;
    return base::Load<u32>(value->data.data());
}

}  // namespace platform
