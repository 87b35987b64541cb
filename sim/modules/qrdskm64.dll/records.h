#pragma once

#include "siblings/skm.h"

namespace layout {

// Null when the description cannot be laid out.
siblings::SkmResourceInfo* CreateRecord(siblings::SkmClient* client, const siblings::SkmContext* context,
                                        const siblings::SkmLayoutDescription& description);
// From a record that came from elsewhere; only its description part is believed.
siblings::SkmResourceInfo* OpenRecord(siblings::SkmClient* client, const siblings::SkmContext* context,
                                      const void* privateData);
void DestroyRecord(siblings::SkmResourceInfo* record);

}  // namespace layout
