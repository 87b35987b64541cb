#pragma once

#include "passes/view_tables.h"

namespace BRIVO::passes {

inline ddi::ResourceBarrier Transition(Handle resource, u32 subresource, u32 before, u32 after) {
    return {ddi::BarrierType::Transition, 0, resource, subresource, before, after};
}

inline ddi::ResourceBarrier AfterWritesTo(Handle resource) {
    return {.type = ddi::BarrierType::UnorderedAccess, .resource = resource};
}

// Records a pass into a list of the application. A call that fails throws, and the runtime is not told. What
// was recorded before it still runs.
class Recorder {
  public:
    Recorder(const Client& client, Handle list, Handle rootSignature, const ViewTables& views)
        : client_(client), list_(list), views_(views) {
        const HandleRecord* const heap = views.Heap();
        Record(pfn::SetComputeRootSignature, rootSignature);
        Record(pfn::SetDescriptorHeaps, 1, &heap);
    }

    // For calls that must all run or none: if one fails, the whole list fails and never runs.
    Recorder Indivisible() const {
        Recorder recorder = *this;
        recorder.mayStop_ = false;
        return recorder;
    }

    void SetConstant(u32 value) const {
        Record(pfn::SetComputeRoot32BitConstant, OwnObjects::Constants, value, 0);
    }
    void SetTable(u32 table) const {
        Record(pfn::SetComputeRootDescriptorTable, OwnObjects::Table, views_.GpuHandle(table));
    }
    void Barriers(std::initializer_list<ddi::ResourceBarrier> barriers) const {
        Record(pfn::ResourceBarrier, static_cast<u32>(barriers.size()), barriers.begin());
    }
    void Dispatch(Handle pipeline, u32 x, u32 y) const {
        Record(pfn::SetPipelineState, pipeline);
        Record(pfn::Dispatch, x, y, 1);
    }
    // `arguments` starts with the numbers of thread groups.
    void DispatchIndirect(Handle pipeline, Handle signature, Handle arguments) const {
        Record(pfn::SetPipelineState, pipeline);
        Record(pfn::ExecuteIndirect, signature, 1, {arguments, 0}, {});
    }

  private:
    template <class... Parameters>
    void Record(ListSlot<void(Parameters...)> slot, std::type_identity_t<Parameters>... arguments) const {
        if (!mayStop_) return client_.Record(list_, slot, arguments...);
        const ReportedFailure reported;
        client_.Record(list_, slot, arguments...);
        ThrowIfFailed(reported.Result());
    }

    const Client& client_;
    const Handle list_;
    const ViewTables& views_;
    bool mayStop_ = true;
};

}  // namespace BRIVO::passes
