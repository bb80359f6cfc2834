// Power limits by channel, from the board maker's two files.
#pragma once

#include "ql_wifi/records/adapter.h"

// 1, also without a file: then nothing is limited. 0: no memory, and the list is empty.
int QlSingleSkuLoadParam(VSMP_ADAPTER *);
int QlBfBackOffLoadTable(VSMP_ADAPTER *);
void QlSingleSkuUnloadParam(VSMP_ADAPTER *); // what was never loaded is fine
void QlBfBackOffUnloadTable(VSMP_ADAPTER *);

// What the firmware takes off a rate's power, in half dB. For the test mode.
s8 SKUTxPwrOffsetGet(VSMP_ADAPTER *, u8 band, u8 bw, u8 phy_mode, u8 mcs, u8 nss, u8 spe);
