// Reports of what became of a frame, and who asked for them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

int InitTxSTypeTable(VSMP_ADAPTER *);
int InitTxSCommonCallBack(VSMP_ADAPTER *);
int ExitTxSTypeTable(VSMP_ADAPTER *);
