#include "resources/resource.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ddi/format.h"
#include "resources/heap.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/modules/video_control.h"
#include "sim/resource.h"
#include "sim/testing.h"

namespace BRIVO {
namespace {

using ddi::Format;
using ddi::ResourceFlags;

TEST(ResourceTest, First) {
    const sim::Machine machine;
    sim::Runtime runtime;
    {
        const sim::Adapter adapter(runtime);
        const sim::Device device(adapter);
        {
            const sim::Resource buffer(device, sim::DescribeBuffer(1 << 20), sim::UploadMemory);
            EXPECT_EQ(buffer.Result(), S_OK);
            EXPECT_NE(buffer.Map(), nullptr);
            const sim::Resource texture(device, sim::DescribeTexture(Format::R8G8B8A8_UNORM, 1920, 1080, 1),
                                        buffer, 0);
            EXPECT_EQ(texture.Result(), S_OK);
            const sim::Resource committed(device,
                                          sim::DescribeTexture(Format::R8G8B8A8_UNORM, 1920, 1080, 1));
            EXPECT_EQ(committed.Result(), S_OK);
            const sim::Resource reserved(device, sim::DescribeTexture(Format::R8G8B8A8_UNORM, 1920, 1080, 1),
                                         sim::Resource::Reserved{});
            EXPECT_EQ(reserved.Result(), S_OK);
            const sim::Resource opened(device, committed);
            EXPECT_EQ(opened.Result(), S_OK);
        }
        EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::IsEmpty());
    }
    sim::ExpectQuiet(runtime);
    EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
}

}  // namespace
}  // namespace BRIVO
