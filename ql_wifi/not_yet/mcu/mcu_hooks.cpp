#include "ql_wifi/mcu/mcu_hooks.h"

#include "ql_wifi/hw_ctrl/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/registers.h"
#include "ql_wifi/os/linux/lock.h"

// No command travels yet, but interrupts and DMA are on as they are once one could.
static void fw_init(VSMP_ADAPTER *pAd)
{
    {
        IrqOff guard;
        reg_write(pAd, REG_INT_SOURCE, 0xFFFFFFFF);
        reg_write(pAd, REG_INT_MASK, pAd->int_enable_reg);
        flags_set(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
    }
    VS54XXDMAEnable(pAd);
    flags_set(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD | fVSMP_ADAPTER_START_UP);
}

static void fw_exit(VSMP_ADAPTER *pAd)
{
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD | fVSMP_ADAPTER_START_UP);
    VS54XXDMADisable(pAd);
    reg_write(pAd, REG_INT_MASK, 0);
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_INTERRUPT_ACTIVE);
}

void ChipOpsMCUHook(VSMP_ADAPTER *pAd, u32)
{
    pAd->chipOps.FwInit = fw_init;
    pAd->chipOps.FwExit = fw_exit;
}

int MCUSysExit(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.FwExit)
        pAd->chipOps.FwExit(pAd);
    return 0;
}
