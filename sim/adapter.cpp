#include "sim/adapter.h"

namespace sim {

Adapter::Adapter(Runtime& runtime, FrontEnd frontEnd)
    : commandListTable(runtime.NewHandle()),
      bundleTable(runtime.NewHandle()),
      runtime_(runtime),
      frontEnd_(frontEnd),
      arguments_{runtime.NewHandle(), &frontEnd_, &runtime.adapterCallbacks, &table_} {
    runtime.kernel.gpu.onChip = frontEnd.OnChip();
    const InsideDriver inside;
    result_ = driver_.OpenAdapter(&arguments_);
}

Adapter::~Adapter() {
    if (IsOpen()) Call(&ddi::AdapterTable::CloseAdapter);
}

std::vector<ddi::DdiVersion> Adapter::SupportedVersions() const {
    u32 count = 0;
    Call(&ddi::AdapterTable::GetSupportedVersions, &count, nullptr);
    std::vector<ddi::DdiVersion> versions(count);
    static_assert(sizeof(ddi::DdiVersion) == sizeof(u64));
    Call(&ddi::AdapterTable::GetSupportedVersions, &count, reinterpret_cast<u64*>(versions.data()));
    return versions;
}

HRESULT Adapter::LoadVideoModule() const {
    constexpr u32 AnyVideoTable = 4;
    std::array<void*, 8> table;
    return Call(&ddi::AdapterTable::FillDdiTable, AnyVideoTable, table.data(), sizeof table, 0u, u64{0});
}

}  // namespace sim
