#include "ql_wifi/embedded/ap/stations/ap_maintenance.h"

void MacTableMaintenance(VSMP_ADAPTER *) {}
