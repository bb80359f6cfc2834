#include "ql_wifi/hw_ctrl/led.h"

void VSMPInitLEDMode(VSMP_ADAPTER *) {}
void VSMPExitLEDMode(VSMP_ADAPTER *) {}
