#include "entry/open_adapter.h"

extern "C" __attribute__((visibility("default"))) HRESULT
OpenAdapter_Vesk(ddi::OpenAdapterArguments* arguments) {
    return BRIVO::OpenAdapter(arguments);
}
