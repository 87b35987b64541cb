#pragma once

#include <deque>
#include <memory>

#include "sim/host/frame/objects.h"
#include "sim/host/frame/picture.h"
#include "sim/meta_command.h"

namespace frame {

// A convolution, as a meta-command, that finds the edges in the red channel of a picture.
class EdgeFilter {
  public:
    static constexpr u32 Side = 3;
    static constexpr f32 Weights[Side][Side] = {{-2, -1, 0}, {-1, 0, 1}, {0, 1, 2}};

    static bool IsOffered(const sim::Device& device);
    // The operator alone, for pictures of this size. Several filters can use it at the same time.
    using Operator = std::shared_ptr<const Checked<sim::MetaCommand>>;
    static Operator CreateOperator(const sim::Device& device, const Picture& picture);
    // Creates an operator of its own if it gets none.
    EdgeFilter(const sim::Device& device, const Picture& picture, Operator command = nullptr);

    // Records the convolution. The filter's own descriptor heap stays bound.
    void Record(const sim::CommandList& list) const;
    // A number for each pixel, once the list has run.
    std::vector<f32> Edges() const;

  private:
    // In the order of the execution's parameters.
    enum Parameter : u32 { Input, Filter, Bias, Output, Persistent, Temporary, ParameterCount };

    // Returns null if the driver needs no buffer for the parameter.
    f32* AddBuffer(Parameter parameter);

    const sim::Device& device_;
    const std::size_t pixelCount_;
    const Operator command_;
    const ShaderViews views_;
    std::deque<MappedBuffer> buffers_;
    u64 handles_[ParameterCount] = {};
    const f32* output_;
};

// Computes the same edges on the processor.
std::vector<f32> PlainEdges(const Picture& picture);

}  // namespace frame
