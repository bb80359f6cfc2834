/*
 * BBP setup returns STATUS_OK, and no RF register is written.
 */
#include "ql_wifi/hw_ctrl/cmm_phy.h"

int NICInitBBP(VSMP_ADAPTER *) { return STATUS_OK; }
void InitRFRegisters(VSMP_ADAPTER *) {}
