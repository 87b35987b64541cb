#pragma once

#include "siblings/skm.h"

namespace layout {

siblings::SkmTranslationTable* CreateTranslationTable(const siblings::SkmDeviceBinding& device,
                                                      const siblings::SkmQueueCallbacks& callbacks);
void DestroyTranslationTable(siblings::SkmTranslationTable* table);

// A reservation goes through the driver, which names no layout on the way back: the one that this thread is
// at.
inline thread_local const siblings::SkmResourceInfo* LayoutBeingReserved = nullptr;

}  // namespace layout
