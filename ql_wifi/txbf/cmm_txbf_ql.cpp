#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include "ql_wifi/embedded/common/modes/ht.h"

void ql_WrapSetETxBFCap(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 condition, le32 *ht_txbf_cap)
{
    const TXBF_CAP_CFG cfg{.RxPathNum = rx_paths_of(pAd, wdev),
                           .pHtTxBFCap = ht_txbf_cap->byte,
                           .ETxBfEnCond = condition,
                           .ETxBfNoncompress = pAd->CommonCfg.ETxBfNoncompress};
    if (pAd->chipOps.SetETxBFCap)
        pAd->chipOps.SetETxBFCap(pAd, &cfg);
}

void ql_WrapSetVHTETxBFCap(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 condition, le32 *vht_cap_info)
{
    const TXBF_CAP_CFG cfg{
        .TxPathNum = tx_paths_of(pAd, wdev), .pVhtCapInfo = vht_cap_info->byte, .ETxBfEnCond = condition};
    if (pAd->chipOps.SetVHTETxBFCap)
        pAd->chipOps.SetVHTETxBFCap(pAd, &cfg);
}
