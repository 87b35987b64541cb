#pragma once

#include <array>
#include <type_traits>

#include "ddi/barriers.h"
#include "ddi/command_list.h"
#include "ddi/descriptors.h"
#include "ddi/indirect.h"
#include "ddi/pipeline_state.h"
#include "ddi/residency.h"
#include "ddi/resources.h"
#include "ddi/root_signature.h"
#include "ddi/shaders.h"
#include "ddi/version.h"

// The entries that the passes call. The passes always use this one interface, whichever the application uses.

namespace BRIVO::passes {

inline constexpr u32 TableInterface = ddi::Interface50;

struct Tables {
    std::array<void*, 114> deviceCore;
    std::array<void*, 65> commandList;
};

// A signature leaves out the first argument, the handle of the device or list.
template <class Signature>
struct DeviceSlot {
    u32 number;
};
template <class Signature>
struct ListSlot {
    u32 number;
};

using Handle = HandleRecord*;
using SizeSlot = DeviceSlot<std::size_t(const void*)>;
using DestroySlot = DeviceSlot<void(Handle)>;
template <class Description>
using CreateSlot = DeviceSlot<HRESULT(const Description*, Handle)>;

// clang-format off
namespace pfn {
inline constexpr DeviceSlot<void(ddi::Format, u32*)> CheckFormatSupport{0};
inline constexpr DeviceSlot<std::size_t(const ddi::OlderCreateShaderArguments*)> CalcPrivateShaderSize{15};
inline constexpr DeviceSlot<void(const ddi::CreateShaderArguments*, Handle)> CreateComputeShader{19};
inline constexpr DestroySlot DestroyShader{25};
inline constexpr SizeSlot CalcPrivatePipelineStateSize{33};
inline constexpr DeviceSlot<HRESULT(const void*, Handle, u64 runtimeHandle)> CreatePipelineState_v2{34};
inline constexpr DestroySlot DestroyPipelineState{35};
inline constexpr SizeSlot CalcPrivateDescriptorHeapSize{42};
inline constexpr CreateSlot<ddi::DescriptorHeapDescription> CreateDescriptorHeap{43};
inline constexpr DestroySlot DestroyDescriptorHeap{44};
inline constexpr DeviceSlot<u32(u32 heapType)> GetDescriptorSizeInBytes{45};
inline constexpr DeviceSlot<u64(Handle)> GetCpuDescriptorHandleForHeapStart{46};
inline constexpr DeviceSlot<u64(Handle)> GetGpuDescriptorHandleForHeapStart{47};
inline constexpr DeviceSlot<void(const ddi::ShaderResourceViewDescription*, u64)> CreateShaderResourceView{48};
inline constexpr DeviceSlot<void(const ddi::UnorderedAccessViewDescription*, u64)> CreateUnorderedAccessView{51};
inline constexpr SizeSlot CalcPrivateRootSignatureSize{54};
inline constexpr CreateSlot<ddi::CreateRootSignatureArguments> CreateRootSignature{55};
inline constexpr DestroySlot DestroyRootSignature{56};
inline constexpr DeviceSlot<HRESULT(Handle, void**)> MapHeap{57};
inline constexpr DeviceSlot<void(Handle)> UnmapHeap{58};
inline constexpr DeviceSlot<ddi::HeapAndResourceSizes(const ddi::HeapDescription*, const ddi::ResourceDescription*, u64 session)> CalcPrivateHeapAndResourceSizes_v2{59};
inline constexpr DeviceSlot<HRESULT(const ddi::HeapDescription*, Handle heap, u64 runtimeResource, ddi::ResourceDescription*, const ddi::ClearValue*, u64 session, Handle resource)> CreateHeapAndResource_v3{60};
inline constexpr DeviceSlot<void(Handle heap, Handle resource)> DestroyHeapAndResource{61};
inline constexpr DeviceSlot<HRESULT(ddi::MakeObjectsResident*)> MakeResident{62};
inline constexpr DeviceSlot<HRESULT(const ddi::EvictObjects*)> Evict{63};
inline constexpr SizeSlot CalcPrivateCommandSignatureSize{71};
inline constexpr CreateSlot<ddi::CommandSignatureDescription> CreateCommandSignature{72};
inline constexpr DestroySlot DestroyCommandSignature{73};
inline constexpr DeviceSlot<void(const ddi::ResourceDescription*, u32 optimization, u32 alignment, u32 nodes, ddi::ResourceAllocationInfo*)> CheckResourceAllocationInfo_v3{75};

inline constexpr ListSlot<void(u32 x, u32 y, u32 z)> Dispatch{4};
inline constexpr ListSlot<void(const HandleRecord* signature, u32 maximumCount, ddi::BufferPlacement arguments, ddi::BufferPlacement count)> ExecuteIndirect{16};
inline constexpr ListSlot<void(u32 count, const ddi::ResourceBarrier*)> ResourceBarrier{17};
inline constexpr ListSlot<void(const HandleRecord*)> SetPipelineState{29};
inline constexpr ListSlot<void(u32 count, const HandleRecord* const*)> SetDescriptorHeaps{30};
inline constexpr ListSlot<void(const HandleRecord*)> SetComputeRootSignature{31};
inline constexpr ListSlot<void(u32 parameter, u64 firstDescriptor)> SetComputeRootDescriptorTable{33};
inline constexpr ListSlot<void(u32 parameter, u32 value, u32 offset)> SetComputeRoot32BitConstant{35};
}  // namespace pfn
// clang-format on

}  // namespace BRIVO::passes
