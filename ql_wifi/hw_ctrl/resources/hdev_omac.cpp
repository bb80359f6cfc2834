#include "ql_wifi/hw_ctrl/resources/hdev_omac.h"

#include "ql_wifi/hw_ctrl/resources/hdev_band_ctrl.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

static constexpr u32 LOG_SUB_REPEATER = 2;

// Marks the lowest free bit as used. Returns its number, or -1 if no bit is free.
static int take_free_bit(u32 *bitmap, u32 first, u32 end)
{
    for (u32 bit = first; bit < end; bit++) {
        if (*bitmap & 1u << bit)
            continue;
        *bitmap |= 1u << bit;
        return int(bit);
    }
    return -1;
}

static int log_no_free_omac(const char *searched_by)
{
    LOG(LOG_ANY, LOG_ERROR, "%s: OmacIndex is not available", searched_by);
    return -1;
}

static int take_omac(HDEV_CFG *cfg, u32 first, u32 end)
{
    const int omac_idx = take_free_bit(&cfg->OmacBitmap, first, end);
    return omac_idx < 0 ? log_no_free_omac("GetFirstAvailableOmacIdx") : omac_idx;
}

// Reserves the own MAC address with the index omac_rept_start + cli_idx for a repeater client. No other free index
// would do, because cli_idx also selects the client's address entries in the chip.
static int take_repeater_omac(HDEV_CFG *cfg, u8 cli_idx)
{
    const CHIP_CAP &cap = cfg->pAd->chipCap;
    if (cli_idx >= cap.max_rept_num || take_free_bit(&cfg->ReptOmacBitmap, cli_idx, cli_idx + 1u) < 0)
        return log_no_free_omac("GetFirstAvailableRepeaterOmacIdx");
    LOG(LOG_ANY, LOG_TRACE, "%s: found used OmacIndex:0x%x", "GetFirstAvailableRepeaterOmacIdx",
        cap.omac_rept_start + cli_idx);
    return cap.omac_rept_start + cli_idx;
}

int GetOmacIdx(HDEV_CFG *cfg, u32 wdev_type, u8 func_idx)
{
    const CHIP_CAP &cap = cfg->pAd->chipCap;
    switch (wdev_type) {
    case WDEV_TYPE_AP:
        if (func_idx != 0)
            return cap.omac_ext_bss_start + func_idx;
        cfg->OmacBitmap |= 1;
        return 0;
    case WDEV_TYPE_STA:
    case WDEV_TYPE_ADHOC:
    case WDEV_TYPE_GO:
    case WDEV_TYPE_GC:
    case WDEV_TYPE_APCLI:
        // Index 0 is reserved for the main BSS, even while it is down. Each link has a fixed index of its own: if the
        // firmware has missed that a link was closed, it refuses that link's index to any other link.
        return take_omac(cfg, 1u + func_idx, cap.omac_hw_num);
    case WDEV_TYPE_P2P_DEVICE:
        return take_omac(cfg, cap.omac_hw_num, cap.omac_range_end);
    case WDEV_TYPE_REPEATER:
        return take_repeater_omac(cfg, func_idx);
    case WDEV_TYPE_WDS:
        return 0;
    case WDEV_TYPE_MESH:
        return -1;
    default:
        LOG(LOG_ANY, LOG_ERROR, "%s: OmacType(%d)", __func__, wdev_type);
        return -1;
    }
}

void ReleaseOmacIdx(HDEV_CFG *cfg, u32 wdev_type, u8 omac_idx)
{
    if (omac_idx == OMAC_IDX_NONE)
        return;
    const CHIP_CAP &cap = cfg->pAd->chipCap;
    switch (wdev_type) {
    case WDEV_TYPE_AP:
        if (omac_idx == 0)
            cfg->OmacBitmap &= ~1u;
        break;
    case WDEV_TYPE_STA:
    case WDEV_TYPE_ADHOC:
    case WDEV_TYPE_GO:
    case WDEV_TYPE_GC:
    case WDEV_TYPE_APCLI:
    case WDEV_TYPE_P2P_DEVICE:
        cfg->OmacBitmap &= ~(1u << omac_idx);
        break;
    case WDEV_TYPE_REPEATER:
        cfg->ReptOmacBitmap &= ~(1u << (omac_idx - cap.omac_rept_start));
        break;
    case WDEV_TYPE_WDS:
    case WDEV_TYPE_MESH:
        break;
    default:
        LOG(LOG_ANY, LOG_ERROR, "%s: OmacType(%d)", __func__, wdev_type);
    }
}

// --- repeater clients ----------------------------------------------------------------------------------------------
Status OcAddRepeaterEntry(HDEV_OBJ *obj, u8 cli_idx)
{
    auto *client = os_alloc_zeroed<HD_REPT_ENRTY>(obj->pHdev->pHdevCfg->pAd);
    if (!client) {
        LOG_SUB(LOG_CLIENT, LOG_SUB_REPEATER, LOG_ERROR, " Alloc memory for HD_REPT_ENRTY failed.");
        return STATUS_FAIL;
    }
    const int omac_idx = GetOmacIdx(obj->pHdev->pHdevCfg, WDEV_TYPE_REPEATER, cli_idx);
    if (omac_idx < 0) {
        os_free_mem(client);
        return STATUS_FAIL;
    }
    client->CliIdx = cli_idx;
    client->ReptOmacIdx = u8(omac_idx);
    BhLock guard{obj->RefCntLock};
    obj->RefCnt++;
    list_append(&obj->ReptList, &client->list);
    return STATUS_OK;
}

static void release_repeater_client(HDEV_OBJ *obj, HD_REPT_ENRTY *client)
{
    {
        BhLock guard{obj->RefCntLock};
        if (obj->RefCnt)
            obj->RefCnt--;
        else
            LOG_SUB(LOG_CLIENT, LOG_SUB_REPEATER, LOG_ERROR, "%s, bug here? RefCnt zero already.",
                    "OcDelRepeaterEntry");
        list_del(&client->list);
    }
    ReleaseOmacIdx(obj->pHdev->pHdevCfg, WDEV_TYPE_REPEATER, client->ReptOmacIdx);
    os_free_mem(client);
}

void OcDelRepeaterEntry(HDEV_OBJ *obj, u8 cli_idx)
{
    for (HD_REPT_ENRTY &client : ListEach<&HD_REPT_ENRTY::list>(&obj->ReptList))
        if (client.CliIdx == cli_idx)
            release_repeater_client(obj, &client);
}

void release_all_repeater_clients(HDEV_OBJ *obj)
{
    for (HD_REPT_ENRTY &client : ListEach<&HD_REPT_ENRTY::list>(&obj->ReptList))
        release_repeater_client(obj, &client);
}

HD_REPT_ENRTY *OcGetRepeaterEntry(HDEV_OBJ *obj, u8 cli_idx)
{
    for (HD_REPT_ENRTY &client : ListEach<&HD_REPT_ENRTY::list>(&obj->ReptList))
        if (client.CliIdx == cli_idx)
            return &client;
    return nullptr;
}

static void log_no_band(const char *caller, const WDEV *wdev)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): wdev:%x has no pHObj!", caller, wdev->OmacIdx);
}

Status HcAddRepeaterEntry(WDEV *wdev, u8 cli_idx)
{
    if (!wdev->pHObj) {
        log_no_band(__func__, wdev);
        return STATUS_FAIL;
    }
    if (OcAddRepeaterEntry(wdev->pHObj, cli_idx) != STATUS_OK)
        return STATUS_FAIL;
    RcUpdateRepeaterEntry(wdev->pHObj, cli_idx);
    return STATUS_OK;
}

void HcDelRepeaterEntry(WDEV *wdev, u8 cli_idx)
{
    if (wdev->pHObj)
        OcDelRepeaterEntry(wdev->pHObj, cli_idx);
    else
        log_no_band(__func__, wdev);
}

u8 HcGetRepeaterOmac(VSMP_ADAPTER *, const MAC_TABLE_ENTRY *entry)
{
    if (entry->ReptCliIdx == CLI_IDX_NONE || !entry->wdev || !entry->wdev->pHObj)
        return OMAC_IDX_NONE;
    const HD_REPT_ENRTY *client = OcGetRepeaterEntry(entry->wdev->pHObj, entry->ReptCliIdx);
    const u8 omac_idx = client ? client->ReptOmacIdx : OMAC_IDX_NONE;
    LOG(LOG_HW, LOG_TRACE, "%s(): Get ReptOmacIdx: %d!", __func__, omac_idx);
    return omac_idx;
}
