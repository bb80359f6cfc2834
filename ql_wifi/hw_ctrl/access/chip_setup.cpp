#include "ql_wifi/hw_ctrl/access/chip_setup.h"

#include "ql_wifi/chip/ql5290.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"

constexpr u32 CARD_GONE = 0xFFFFFFFF;

Status VsmpChipOpsHook(VSMP_ADAPTER *pAd)
{
    if (is_ql5290(pAd))
        LOG(LOG_HW, LOG_OFF, "%s(%d): Not support for HIF_QL yet! MACVersion=0x%x", __func__, __LINE__,
            pAd->MACVersion);
    if (pAd->MACVersion == CARD_GONE)
        return STATUS_FAIL;

    pAd->RateAlg = 1;
    WfSysPreInit(pAd);

    const CHIP_CAP &cap = pAd->chipCap;
    LOG(LOG_HW, LOG_TRACE, "Chip specific bbpRegTbSize=%d!", cap.bbpRegTbSize);
    LOG(LOG_HW, LOG_TRACE, "Chip VCO calibration mode = %d!", cap.vco_cal_mode);
    LOG(LOG_HW, LOG_TRACE, "[PMF] Encryption mode = %d", cap.pmf_enc_mode);
    return STATUS_OK;
}

void WfSysPreInit(VSMP_ADAPTER *pAd)
{
    if (is_ql5290(pAd))
        ql5290_init(pAd);
}

void vs54xx_eeprom_read16(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    if (pAd->chipOps.eeread)
        pAd->chipOps.eeread(pAd, offset, value);
}

bool vs54xx_eeprom_read_with_range(VSMP_ADAPTER *pAd, u16 start, u16 length, u8 *data)
{
    return pAd->chipOps.eeread_with_range ? pAd->chipOps.eeread_with_range(pAd, start, length, data) : false;
}

void VSMPReadTxPwrPerRate(VSMP_ADAPTER *)
{
    LOG(LOG_POWER, LOG_OFF, "%s(%d): Don't Support this now!\n", __func__, __LINE__);
}

void tx_pwr_comp_init(VSMP_ADAPTER *)
{
    LOG(LOG_ANY, LOG_TRACE, "%s()-->\n", __func__);
    LOG(LOG_POWER, LOG_OFF, "%s():NotSupportYet!\n", __func__);
}
