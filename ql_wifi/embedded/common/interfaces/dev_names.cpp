#include "ql_wifi/embedded/common/interfaces/dev_names.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/netdev.h"

static constexpr u32 CARD_NUM = 3;
static constexpr u32 FIRST_CARD_CHIP_ID = 1, SECOND_CARD_CHIP_ID = 1;

struct DEV_NAMES {
    u32 if_type;
    const char *prefix[CARD_NUM];
};
static constexpr DEV_NAMES kNames[] = {
    {IOCTL_IF_TYPE_MAIN, {"vn", "vni", "vne"}},
    {IOCTL_IF_TYPE_MBSS, {"vn", "vni", "vne"}},
    {IOCTL_IF_TYPE_APCLI, {"apcli", "apclii", "apclie"}},
};

u32 get_dev_config_idx(VSMP_ADAPTER *pAd)
{
    pAd->dev_idx = multi_inf_get_idx(pAd);
    LOG(LOG_CFG, LOG_TRACE, "chip_id1=0x%x, chip_id2=0x%x, pAd->MACVersion=0x%x\n", FIRST_CARD_CHIP_ID,
        SECOND_CARD_CHIP_ID, pAd->MACVersion);
    return pAd->dev_idx;
}

const char *get_dev_name_prefix(VSMP_ADAPTER *pAd, u32 if_type)
{
    const u32 dev_idx = get_dev_config_idx(pAd);
    if (dev_idx >= CARD_NUM) {
        LOG(LOG_CFG, LOG_ERROR, "%s(): invalid dev_idx(%d)!\n", __func__, dev_idx);
        return nullptr;
    }
    for (const DEV_NAMES &names : kNames) {
        if (names.if_type != if_type)
            continue;
        LOG(LOG_CFG, LOG_TRACE, "%s(): dev_idx = %d, dev_name_prefix=%s\n", __func__, dev_idx, names.prefix[dev_idx]);
        return names.prefix[dev_idx];
    }
    return nullptr;
}
