#pragma once

#include "passes/view_tables.h"

namespace BRIVO::passes {

inline ddi::ResourceBarrier Transition(Handle resource, u32 subresource, u32 before, u32 after) {
    return {ddi::BarrierType::Transition, 0, resource, subresource, before, after};
}

inline ddi::ResourceBarrier AfterWritesTo(Handle resource) {
    return {.type = ddi::BarrierType::UnorderedAccess, .resource = resource};
}

// Records a pass into a list of the application.
class Recorder {
  public:
    Recorder(const Client& client, Handle list, Handle rootSignature, const ViewTables& views)
        : client_(client), list_(list), views_(views) {
        const HandleRecord* const heap = views.Heap();
        client.Record(list, pfn::SetComputeRootSignature, rootSignature);
        client.Record(list, pfn::SetDescriptorHeaps, 1, &heap);
    }

    void SetConstant(u32 value) const {
        client_.Record(list_, pfn::SetComputeRoot32BitConstant, OwnObjects::Constants, value, 0);
    }
    void SetTable(u32 table) const {
        client_.Record(list_, pfn::SetComputeRootDescriptorTable, OwnObjects::Table, views_.GpuHandle(table));
    }
    void Barriers(std::initializer_list<ddi::ResourceBarrier> barriers) const {
        client_.Record(list_, pfn::ResourceBarrier, static_cast<u32>(barriers.size()), barriers.begin());
    }
    void Dispatch(Handle pipeline, u32 x, u32 y) const {
        client_.Record(list_, pfn::SetPipelineState, pipeline);
        client_.Record(list_, pfn::Dispatch, x, y, 1);
    }
    // The numbers of groups lie at the start of `arguments`.
    void DispatchIndirect(Handle pipeline, Handle signature, Handle arguments) const {
        client_.Record(list_, pfn::SetPipelineState, pipeline);
        client_.Record(list_, pfn::ExecuteIndirect, signature, 1, {arguments, 0}, {});
    }

  private:
    const Client& client_;
    const Handle list_;
    const ViewTables& views_;
};

}  // namespace BRIVO::passes
