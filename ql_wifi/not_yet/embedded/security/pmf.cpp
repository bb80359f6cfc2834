#include "ql_wifi/embedded/security/pmf.h"

int PMF_PerformTxFrameAction(VSMP_ADAPTER *, u8 *, u32, u8, u8 *) { return TRUE; }
int PMF_PerformRxFrameAction(VSMP_ADAPTER *, RX_BLK *) { return TRUE; }
void PMF_PeerAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *) {}
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
