#include "ql_wifi/embedded/ap/ap_repeater.h"

void RepeaterCtrlInit(VSMP_ADAPTER *) {}
void RepeaterCtrlExit(VSMP_ADAPTER *) {}
