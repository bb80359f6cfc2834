#include "ql_wifi/hw_ctrl/cmm_asic.h"

#include "ql_wifi/os/linux/log.h"

void AsicNotSupportFunc(VSMP_ADAPTER *pAd, const char *caller)
{
    constexpr const char *arch[] = {"HIF_VSMP", "HIF_KWT", "HIF_QL"};
    const u32 hif = pAd->chipCap.hif_type;
    LOG(LOG_HW, LOG_TRACE, "%s(): NotSupportedFunc for this arch(%s)!", caller, hif <= HIF_QL ? arch[hif] : "");
}

int AsicSetWPDMA(VSMP_ADAPTER *pAd, u32 path, u8 enable)
{
    if (pAd->chipCap.hif_type == HIF_QL)
        return QlAsicSetWPDMA(pAd, path, enable, pAd->chipCap.WPDMABurstSIZE);
    AsicNotSupportFunc(pAd, __func__);
    return 0;
}

int AsicSetMacTxRx(VSMP_ADAPTER *pAd, int path, u8 enable)
{
    constexpr AsicOp set{"AsicSetMacTxRx", &ARCH_OPS::archSetMacTxRx};
    int status = set(pAd, path, enable, 0);
    if (status == 0 && pAd->CommonCfg.dbdc_mode)
        status = set(pAd, path, enable, 1);
    if (status != 0)
        LOG(LOG_HW, LOG_ERROR, "%s(): SetMacTxRx failed!", __func__);
    return status;
}
