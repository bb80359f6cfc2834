/*
 * Builds and frees no tables; all three calls return 0.
 */
#include "ql_wifi/mac/tx_status.h"

int InitTxSTypeTable(VSMP_ADAPTER *) { return 0; }
int InitTxSCommonCallBack(VSMP_ADAPTER *) { return 0; }
int ExitTxSTypeTable(VSMP_ADAPTER *) { return 0; }
