#pragma once

#include "tests/pipeline/graphics_test.h"
#include "tests/scene.h"

namespace state_test {

// The number of all calls to the compiler module.
inline unsigned CompilerCalls() {
    unsigned all = 0;
    for (const auto& calls : sim::Compiler().calls) all += calls;
    return all;
}

// What a compute and a graphics pipeline state are made from. A library has them under these indices.
struct TwoKinds {
    enum Index : u32 { Compute, Graphics };

    explicit TwoKinds(const sim::Device& ofDevice) : device(ofDevice) {}

    static GraphicsDescription WithAllThatIsStored() {
        GraphicsDescription all = AllStages();
        all.vertex = {{.name = 1, .inputs = 1, .readsDriverConstants = 1}};
        all.elements = sim::Scene::Description().elements;
        return all;
    }
    ddi::PipelineStateDescription Description(u32 index) const {
        if (index == Graphics) return graphics.Description();
        return {.computeShader = compute.Handle(), .rootSignature = signature.Handle()};
    }
    Bytes Serialized() const {
        const sim::PipelineLibrary library(device);
        for (const u32 index : {Compute, Graphics}) library.Add({device, Description(index)}, index);
        return library.Serialize();
    }

    const sim::Device& device;
    const sim::RootSignature signature{device, Signature};
    const sim::Shader compute{device, signature, {1}};
    const sim::GraphicsParts graphics{device, signature, WithAllThatIsStored()};
};

// The offset of an entry's blob in a serialized library.
inline u64 BlobAt(const Bytes& library, u32 index) {
    return 4 + 16 * base::Load<u32>(library.data()) + base::Load<u64>(library.data(), 12 + 16 * index);
}

}  // namespace state_test
