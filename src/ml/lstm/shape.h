#pragma once

#include "ml/lstm/description.h"

namespace BRIVO {

// The numbers that determine the sizes of an LSTM's tensors, which are, outermost dimension first:
//
//   input               1      steps       batch       inputs
//   weights             1      directions  gates       inputs
//   recurrence          1      directions  gates       cells
//   bias                1      1           directions  2 x gates, or gates if both biases are summed
//   sequence output     steps  directions  batch       cells
//   all other states    1      directions  batch       cells
struct LstmShape {
    // The input gates of all cells come first, then the output gates of all cells, and so on.
    enum Gate { InputGate, OutputGate, ForgetGate, CandidateGate, GatesOfCell };

    template <class Tensor>
    explicit LstmShape(const LstmDesc<Tensor>& lstm)
        : steps(lstm.InputDesc.Size[Axis::Channel]),
          batch(lstm.InputDesc.Size[Axis::Height]),
          inputs(lstm.InputDesc.Size[Axis::Width]),
          cells(lstm.RecurrenceDesc.Size[Axis::Width]),
          directions(lstm.Attributes.Direction == LstmDirection::Bidirectional ? 2 : 1) {}

    u64 Gates() const { return GatesOfCell * cells; }
    // The temporary resource holds the sums of the gates, then the cells' states unless they are an output.
    u64 GateSumCount() const { return batch * directions * Gates(); }
    u64 StateCount() const { return batch * directions * cells; }

    u64 steps, batch, inputs, cells, directions;
};

}  // namespace BRIVO
