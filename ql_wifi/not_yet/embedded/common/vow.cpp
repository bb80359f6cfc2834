#include "ql_wifi/embedded/common/vow.h"

void vow_init(VSMP_ADAPTER *) {}
