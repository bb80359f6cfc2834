/*
 * Init and flag requests return STATUS_OK without starting or storing anything.
 */
#include "ql_wifi/hw_ctrl/hw_ctrl.h"

int HwCtrlInit(VSMP_ADAPTER *) { return STATUS_OK; }
void HwCtrlExit(VSMP_ADAPTER *) {}

int HwCtrlSetFlag(VSMP_ADAPTER *, u32) { return STATUS_OK; }
