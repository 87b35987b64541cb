#include "sim/modules/zsb64.dll/compile_record.h"

#include "base/hash.h"

namespace sim {

namespace {

// The parts of the record without pointers and padding, by offset and size. The blend states of the targets
// are described below.
constexpr struct {
    u32 offset, size;
} Plain[] = {
    {0, 48},      // rasterizer
    {64, 8},      // blending
    {408, 26},    // depth and stencil
    {436, 32},    // the stencil's faces
    {496, 40},    // topology and targets
    {1340, 4},    // views
    {1356, 45},   // view flags, samples, output channels, scale
    {1914, 112},  // hashes of the shaders
    {2034, 68},   // blend classes
    {2110, 9},    // flags and mode
    {2371, 9},    // options of the device
};
constexpr u32 FirstTarget = 72, TargetStride = 40, TargetSize = 37, Targets = 8;

}  // namespace

u64 HashOf(const siblings::GraphicsCompileInputs& record) {
    const u8* bytes = reinterpret_cast<const u8*>(&record);
    HashChain hash;
    for (const auto& [offset, size] : Plain) hash.HashBytes(bytes + offset, size);
    for (u32 i = 0; i < Targets; ++i) hash.HashBytes(bytes + FirstTarget + i * TargetStride, TargetSize);
    const ddi::ViewInstancing views = record.viewInstancing;
    hash.HashBytes(views.locations, views.count * sizeof *views.locations);
    if (const siblings::SignatureProgram* signature = record.signature)
        hash.HashBytes(signature->stageKeys, sizeof signature->stageKeys);
    for (const siblings::StageArrays& arrays :
         {record.arrays.vertex, record.arrays.hull, record.arrays.domain, record.arrays.geometry,
          record.arrays.pixel})
        hash.HashBytes(arrays.options.data, arrays.options.count * sizeof(siblings::OptionEntry));
    return hash.Value();
}

}  // namespace sim
