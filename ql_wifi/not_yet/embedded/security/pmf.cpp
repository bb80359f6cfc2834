/*
 * Decides whether traffic with a station counts as protected. The frame actions return TRUE
 * without altering a frame, and SA Query requests are ignored.
 */
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/records/adapter.h"

int PMF_PerformTxFrameAction(VSMP_ADAPTER *, u8 *, u32, u8, u8 *) { return TRUE; }
int PMF_PerformRxFrameAction(VSMP_ADAPTER *, RX_BLK *) { return TRUE; }
bool is_protected(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    // PMF may be agreed before the handshake is complete, so the port must be secured as well.
    return pEntry->SecConfig.PmfCfg.PmfInUse && pAd->MacTab.tr_entry[pEntry->tr_tb_idx].PortSecured == PORT_SECURED;
}
void PMF_PeerAction(VSMP_ADAPTER *, MLME_QUEUE_ELEM *) {}
void PMF_MlmeSAQueryReq(VSMP_ADAPTER *, MAC_TABLE_ENTRY *) {}
