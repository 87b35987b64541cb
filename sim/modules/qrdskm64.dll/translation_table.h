#pragma once

#include "siblings/skm.h"

namespace layout {

siblings::SkmTranslationTable* CreateTranslationTable(const siblings::SkmDeviceBinding& device,
                                                      const siblings::SkmQueueCallbacks& callbacks);
void DestroyTranslationTable(siblings::SkmTranslationTable* table);

// The layout for which this thread is reserving a range. The reservation goes through the driver, which does
// not pass the layout back.
inline thread_local const siblings::SkmResourceInfo* LayoutBeingReserved = nullptr;

}  // namespace layout
