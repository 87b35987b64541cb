#pragma once

#include "siblings/skm.h"

namespace layout {

siblings::SkmTranslationTable* CreateTranslationTable(const siblings::SkmDeviceBinding& device,
                                                      const siblings::SkmQueueCallbacks& callbacks);
void DestroyTranslationTable(siblings::SkmTranslationTable* table);

}  // namespace layout
