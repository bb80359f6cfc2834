#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"

void BackgroundScanInit(VSMP_ADAPTER *) {}
void BackgroundScanDeInit(VSMP_ADAPTER *) {}
void BfSwitch(VSMP_ADAPTER *, u8) {}
void ChannelQualityDetection(VSMP_ADAPTER *) {}
