#pragma once

#include "ddi/present.h"

// Entries of command lists that also take a queue. The runtime itself presents the image: the list only
// resolves its compression, if the GPU needs that.

namespace BRIVO {

class CommandList;
class CommandQueue;

// `contexts` and `hardwareQueues` may be null.
void Present(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
             ddi::PresentOutput* output, ddi::PresentContexts* contexts,
             ddi::PresentHardwareQueues* hardwareQueues);
void Present_v2(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
                ddi::OlderPresentOutput* output);
void Present_v3(CommandList& list, CommandQueue& queue, const ddi::PresentDescription* description,
                ddi::OldestPresentOutput* output);

}  // namespace BRIVO
