#pragma once

#include "cmdlist/entry.h"
#include "core/device.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"
#include "sim/modules/kernel_compiler_control.h"
#include "tests/fixture.h"
#include "tests/kernel_buffers.h"

namespace BRIVO {

// For tests that build and record kernels directly, as the operators do.
class KernelTest : public sim::ApplicationTest {
  protected:
    // Writes `value` into as many dwords as it has work-items.
    static constexpr const char* Fill = R"(
        __attribute__((reqd_work_group_size(2, 1, 1)))
        __kernel void fill(__global uint* output, uint value) { output[get_global_id(0)] = value; })";

    static KernelCode Code(const char* text, MlKernelCodeKind kind = MlKernelCodeKind::OpenClSource) {
        return {{reinterpret_cast<const u8*>(text), std::strlen(text) + 1}, kind};
    }
    Device& DriverDevice() const { return ObjectFromHandle<Device>(app->device.Handle()); }
    MlKernel Build(const char* text, const std::string& options = "") const {
        return {DriverDevice(), Code(text), options};
    }
    HRESULT ResultOfBuilding(const KernelCode& code, const std::string& options = "") const {
        return Guard([&] { MlKernel(DriverDevice(), code, options); });
    }

    static void Record(const sim::CommandList& list, const MlKernel& kernel,
                       const std::vector<sim::KernelBuffers::Buffer>& buffers,
                       const std::vector<u32>& constants = {}, ThreadGroups groups = {},
                       bool flushBefore = false) {
        std::vector<u32> surfaces;
        for (const auto& buffer : buffers) surfaces.push_back(static_cast<u32>(buffer.handle));
        CommandList& inside = ListFromHandle(list.Handle());
        BeginMetaCommandRecording(inside);
        RecordMlKernelDispatch(inside, kernel, {surfaces, constants, groups, flushBefore});
    }

    sim::KernelCompilerControl& compiler = sim::KernelCompiler();
};

}  // namespace BRIVO
