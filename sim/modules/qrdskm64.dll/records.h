#pragma once

#include "siblings/skm.h"

namespace layout {

// Returns null if the description cannot be laid out.
siblings::SkmResourceInfo* CreateRecord(siblings::SkmClient* client, const siblings::SkmContext* context,
                                        const siblings::SkmLayoutDescription& description);
// Creates a record from private data, which may come from another process, and computes its layout anew.
siblings::SkmResourceInfo* OpenRecord(siblings::SkmClient* client, const siblings::SkmContext* context,
                                      const void* privateData);
void DestroyRecord(siblings::SkmResourceInfo* record);

}  // namespace layout
