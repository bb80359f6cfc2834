#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"

void HW_APCLI_BF_CAP_CONFIG(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_APCLI_BF_CAP_CONFIG, *entry);
}

void update_client_bf_cap(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    AsicUpdateClientBfCap(pAd, static_cast<MAC_TABLE_ENTRY *>(req->pData));
}

void HW_APCLI_BF_REPEATER_CONFIG(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_APCLI_BF_REPEATER_CONFIG, *entry);
}

void convert_cloned_sta_to_normal(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    AsicTxBfReptClonedStaToNormalSta(pAd, entry.wcid, entry.ReptCliIdx);
}

void HW_STA_BF_SOUNDING_ADJUST(VSMP_ADAPTER *pAd, u32 first, u32 second)
{
    const u32 values[] = {first, second};
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_STA_BF_SOUNDING_ADJUST, values);
}

void HW_AP_TXBF_TX_APPLY(VSMP_ADAPTER *pAd, u8 enable)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_AP_TXBF_TX_APPLY, enable);
}

void set_tx_beamforming_enabled(VSMP_ADAPTER *pAd, const u8 &enable) { BfSwitch(pAd, enable); }

static void change_pending_repeater_num(VSMP_ADAPTER *pAd, const WDEV *wdev, s32 change)
{
    BhOff guard;
    pAd->ReptInsertPending[wdev->func_idx % MAX_APCLI_NUM] += u32(change);
}

// Counts the repeater client as pending before the request is queued, because the thread may run the request before
// this function returns.
void HW_ADD_REPT_ENTRY(VSMP_ADAPTER *pAd, WDEV *wdev, const u8 *addr)
{
    ADD_REPT_REQ req{.pWdev = wdev};
    os_move_mem(req.Addr, addr, ADDR_LEN);
    change_pending_repeater_num(pAd, wdev, 1);
    post_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_ADD_REPT_ENTRY, req);
}

void uncount_pending_repeater_client(VSMP_ADAPTER *pAd, const void *data)
{
    change_pending_repeater_num(pAd, static_cast<const ADD_REPT_REQ *>(data)->pWdev, -1);
}

void add_rept_entry(VSMP_ADAPTER *pAd, const ADD_REPT_REQ &req)
{
    change_pending_repeater_num(pAd, req.pWdev, -1);
    VSMPInsertRepeaterEntry(pAd, req.pWdev, req.Addr);
}

Status HW_REMOVE_REPT_ENTRY(VSMP_ADAPTER *pAd, u8 link, u8 cli_idx)
{
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_REMOVE_REPT_ENTRY, REMOVE_REPT_REQ{link, cli_idx});
}

void remove_rept_entry(VSMP_ADAPTER *pAd, const REMOVE_REPT_REQ &req)
{
    VSMPRemoveRepeaterEntry(pAd, req.Link, req.CliIdx);
}
