#include "core/kernel_plugin.h"

#include "base/failure.h"
#include "base/table.h"
#include "siblings/kernel_plugin.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

constexpr char PluginVersion[] = "0.0.0.0";

// The plug-in expects exactly this text, including the repeated spaces.
constexpr char PluginExtensions[] =
    "cl_khr_byte_addressable_store cl_khr_fp16 cl_khr_global_int32_base_atomics               "
    "cl_khr_global_int32_extended_atomics cl_khr_icd cl_khr_local_int32_base_atomics               "
    "cl_khr_local_int32_extended_atomics cl_orvex_subgroups cl_orvex_required_subgroup_size               "
    "cl_orvex_subgroups_short cl_khr_spir cl_orvex_accelerator cl_orvex_driver_diagnostics               "
    "cl_khr_priority_hints cl_khr_throttle_hints cl_khr_create_command_queue "
    "cl_orvex_subgroups_char               "
    "cl_orvex_subgroups_long cl_khr_fp64 cl_khr_subgroups cl_khr_il_program "
    "cl_orvex_spirv_device_side_avc_motion_estimation               "
    "cl_orvex_spirv_media_block_io cl_orvex_spirv_subgroups "
    "cl_khr_spirv_no_integer_wrap_decoration               "
    "cl_orvex_unified_shared_memory_preview cl_khr_mipmap_image cl_khr_mipmap_image_writes "
    "cl_orvex_planar_yuv cl_orvex_packed_yuv               "
    "cl_orvex_motion_estimation cl_orvex_device_side_avc_motion_estimation "
    "cl_orvex_advanced_motion_estimation cl_khr_int64_base_atomics               "
    "cl_khr_int64_extended_atomics cl_khr_image2d_from_buffer cl_khr_depth_images cl_orvex_media_block_io "
    "cl_khr_3d_image_writes               "
    "cl_khr_gl_sharing cl_khr_gl_depth_images cl_khr_gl_event cl_khr_gl_msaa_sharing "
    "cl_orvex_dx9_media_sharing cl_khr_dx9_media_sharing               "
    "cl_khr_d3d10_sharing cl_khr_d3d11_sharing cl_orvex_d3d11_nv12_media_sharing cl_orvex_unified_sharing "
    "cl_orvex_simultaneous_sharing ";

// The plug-in's name for the GPU's generation; null for a GPU that it does not support.
const char* PluginGenerationOf(u32 platformCode) {
    constexpr u32 Vesk[] = {20, 28, 29, 30, 31, 32};
    constexpr u32 Tovrine[] = {33, 34, 35, 36, 37, 38, 1210, 1270, 1272, 1273, 1274, 1275};
    if (base::Contains(Vesk, platformCode)) return " Vesk";
    return base::Contains(Tovrine, platformCode) ? " Tovrine" : nullptr;
}

}  // namespace

bool QnetPluginState::LoadQnetPlugin() {
    const char* generation = PluginGenerationOf(block_.platform.platformCode);
    if (generation == nullptr) return false;
    const std::lock_guard lock(mutex_);
    if (!wasLoadAttempted_) {
        module_ = siblings::LoadDriverStoreLibrary(block_, siblings::QnetPluginModule);
        wasLoadAttempted_ = true;
        if (module_ && !InitQnetPluginEngine(generation)) module_.Release();
    }
    return static_cast<bool>(module_);
}

bool QnetPluginState::InitQnetPluginEngine(const char* deviceName) const {
    auto* setEngine = module_.Entry<siblings::QnetSetEngine>("SetEngine");
    const siblings::QnetEngineDesc engine{.DeviceName = deviceName,
                                          .EngineWord = engineWord_,
                                          .Version = PluginVersion,
                                          .Extensions = PluginExtensions};
    return setEngine != nullptr && !Failed(Guard([&] { setEngine(&engine); }));
}

template <class Function, class... Arguments>
void QnetPluginState::Call(Export& entry, Arguments... arguments) {
    if (entry.address == nullptr && LoadQnetPlugin()) {
        if (void* found = module_.Symbol(entry.name)) entry.address = found;
    }
    if (auto* function = reinterpret_cast<Function*>(entry.address.load()))
        static_cast<void>(Guard([&] { function(arguments...); }));
}

void QnetPluginState::CallGetConvolutionAlt(const siblings::QnetConvolutionDesc& convolution,
                                            Answer& answer) {
    Call<siblings::QnetGetKernels<siblings::QnetConvolutionDesc>>(convolutionEntry_, &convolution,
                                                                  &answer.list, &answer.count);
}

void QnetPluginState::CallGetPoolingAlt(const siblings::QnetPoolingDesc& pooling, Answer& answer) {
    Call<siblings::QnetGetKernels<siblings::QnetPoolingDesc>>(poolingEntry_, &pooling, &answer.list,
                                                              &answer.count);
}

void QnetPluginState::CallReleaseMemory(Answer& answer) {
    Call<siblings::QnetReleaseMemory>(releaseEntry_, &answer.list, &answer.count);
}

std::span<const siblings::QnetKernelAlt> PluginMemoryHolder::QueryPluginConvolutionKernels(
    const siblings::QnetConvolutionDesc& convolution) {
    ReleaseAdapterModuleMemory();
    plugin_.CallGetConvolutionAlt(convolution, answer_);
    return Kernels();
}

std::span<const siblings::QnetKernelAlt> PluginMemoryHolder::QueryPluginPoolingKernels(
    const siblings::QnetPoolingDesc& pooling) {
    ReleaseAdapterModuleMemory();
    plugin_.CallGetPoolingAlt(pooling, answer_);
    return Kernels();
}

std::span<const siblings::QnetKernelAlt> PluginMemoryHolder::Kernels() const {
    const auto count = static_cast<i32>(answer_.count);
    if (answer_.list == nullptr || count <= 0) return {};
    return {answer_.list, static_cast<std::size_t>(count)};
}

void PluginMemoryHolder::ReleaseAdapterModuleMemory() {
    if (static_cast<i32>(answer_.count) != 0) plugin_.CallReleaseMemory(answer_);
    answer_ = {};
}

}  // namespace BRIVO
