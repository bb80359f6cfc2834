#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_fw.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/mac/wtbl.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"

static void ql_mac_pse_init(VSMP_ADAPTER *pAd)
{
    reg_write(pAd, REG_REMAP_2, 0x82000000);
    LOG(LOG_HW, LOG_TRACE, "%s(%d): Don't Support this now!\n", __func__, 2787);
}

static void ql_mac_init(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "%s()-->\n", __func__);
    ql_mac_pse_init(pAd);
    QlAsicInitMac(pAd);
    if (pAd->chipOps.AsicMacInit)
        pAd->chipOps.AsicMacInit(pAd);
    QlAsicAutoFallbackInit(pAd);
    QlAsicSetMacMaxLen(pAd);
    LOG(LOG_HW, LOG_TRACE, "<--%s()\n", __func__);
}

Status ql_nic_asic_init(VSMP_ADAPTER *pAd)
{
    // Ethertypes of EAPOL, WAPI and TDLS. The chip doesn't translate these frames to 802.3.
    constexpr u16 untranslated[] = {0x888E, 0x88B4, 0x890D};
    constexpr u32 ba_trigger_timeout = 1000;

    if (!QlAsicWaitPDMAIdle(pAd, 100, 1000) && flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return STATUS_FAIL;
    LOG(LOG_HW, LOG_TRACE, "%s():device act as PCI%s driver\n", __func__, "");
    ql_mac_init(pAd);
    ql_hw_tb_init(pAd, TRUE);

    AsicRxHeaderTransCtl(pAd, 1, 0, 0, 1, 0);
    for (u32 i = 0; i < std::size(untranslated); i++)
        if (!is_success_or_unsupported(AsicRxHeaderTaranBLCtl(pAd, i, 1, untranslated[i])))
            return STATUS_FAIL; // otherwise the chip might translate EAPOL frames, and no station could authenticate
    QlAsicAutoBATrigger(pAd, 1, ba_trigger_timeout);
    restart_mib_counters(pAd);
    return STATUS_OK;
}

void ql_chip_info_show(VSMP_ADAPTER *pAd)
{
    LOG(LOG_HW, LOG_TRACE, "MAC[Ver:Rev/ID=0x%08x : 0x%08x]\n", pAd->MACVersion, pAd->ChipID);
}
