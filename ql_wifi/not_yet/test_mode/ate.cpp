#include "ql_wifi/test_mode/ate.h"

int vsmp_ate_init(VSMP_ADAPTER *) { return 0; }
void ATEExit(VSMP_ADAPTER *) {}
bool ate_running(const VSMP_ADAPTER *) { return false; }
void VSMPCfgTssiGainFromEEPROM(VSMP_ADAPTER *) {}
