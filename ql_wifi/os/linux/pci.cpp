#include "ql_wifi/os/linux/pci.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

// The adapter in each slot. Null: the slot was never used. The address of adapt_list itself marks the slot of a removed
// card.
static const void *adapt_list[CARD_MAX];

void clear_card_list()
{
    for (const void *&slot : adapt_list)
        slot = nullptr;
}

Status multi_inf_adapt_reg(VSMP_ADAPTER *pAd)
{
    for (const void *&slot : adapt_list) {
        if (slot)
            continue;
        slot = pAd;
        return STATUS_OK;
    }
    LOG(LOG_OS, LOG_ERROR, "%s(): adapt_list assign error !", __func__);
    return STATUS_FAIL;
}

void multi_inf_adapt_retire(const VSMP_ADAPTER *pAd)
{
    for (const void *&slot : adapt_list)
        if (slot == pAd)
            slot = adapt_list;
}

u32 multi_inf_get_idx(const VSMP_ADAPTER *pAd)
{
    for (u32 idx = 0; idx < CARD_MAX; idx++)
        if (adapt_list[idx] == pAd)
            return idx;
    LOG(LOG_OS, LOG_ERROR, "%s(): failed to find the index in adapt_list!", __func__);
    return CARD_MAX;
}

VSMP_ADAPTER *get_adapter_by_idx(u32 idx)
{
    const void *slot = adapt_list[idx];
    return slot == adapt_list ? nullptr : static_cast<VSMP_ADAPTER *>(const_cast<void *>(slot));
}

kern::Device *vsmp_get_dev(VSMP_ADAPTER *pAd) { return pAd->OS_Handle->pDev; }
