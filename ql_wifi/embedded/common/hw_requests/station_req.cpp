#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"

#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/embedded/common/hw_requests/requests.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys_req.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <utility>

static constexpr u32 LONG_WAIT_MS = 2000;

Status VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *pAd, u32 wcid, const u8 *addr, u8 is_group, u8 is_reset)
{
    STA_ENTRY_REQ req{.Wcid = wcid, .IsGroup = is_group, .IsReset = is_reset};
    os_move_mem(req.Addr, addr, ADDR_LEN);
    const u32 type = wcid < MAX_LEN_OF_MAC_TABLE ? pAd->MacTab.Content[wcid].EntryType : ENTRY_TYPE_FREE;
    return HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_ASIC,
                                  .CmdId = HWCMD_ID_STA_ENTRY_ADD,
                                  .NeedWait = is_peer_type(type),
                                  .WaitTimeMs = LONG_WAIT_MS,
                                  .pData = &req,
                                  .DataLen = sizeof req});
}

void add_sta_entry(VSMP_ADAPTER *pAd, const STA_ENTRY_REQ &req)
{
    if (req.Wcid > MAX_LEN_OF_MAC_TABLE) {
        LOG(LOG_HW, LOG_ERROR, "%s: there is no WCID %d", __func__, req.Wcid);
        return;
    }
    if (req.Wcid < MAX_LEN_OF_MAC_TABLE)
        pAd->StaTxCount[req.Wcid] = {};
    const auto send = [&] { return AsicUpdateRxWCIDTable(pAd, u16(req.Wcid), req.Addr, req.IsGroup, req.IsReset); };
    if (send_with_one_retry(send) != STATUS_OK)
        disconnect_refused_station(pAd, u8(req.Wcid));
}

void HW_SET_DEL_ASIC_WCID(VSMP_ADAPTER *pAd, u32 wcid)
{
    post_hw_ctrl_request(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_DEL_ASIC_WCID, wcid);
}

void delete_wcid_from_chip(VSMP_ADAPTER *pAd, const u32 &wcid)
{
    if (wcid < MAX_LEN_OF_MAC_TABLE || wcid == WCID_NONE)
        ignore_failure(AsicDelWcidTab(pAd, u8(wcid))); // AsicDelWcidTab() has already tried twice
}

Status HW_SET_ASIC_WCID_AAD_OM(VSMP_ADAPTER *pAd, u32 wcid, u8 on)
{
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_SET_ASIC_WCID_AAD_OM, AAD_OM_REQ{wcid, on});
}

Status HW_SET_ASIC_WCID_AAD_OM_AND_WAIT(VSMP_ADAPTER *pAd, u32 wcid, u8 on)
{
    return send_request_and_wait(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_SET_ASIC_WCID_AAD_OM, AAD_OM_REQ{wcid, on});
}

Status set_aad_om(VSMP_ADAPTER *pAd, const AAD_OM_REQ &req) { return AsicSetWcidAAD_OM(pAd, u8(req.Wcid), req.On); }

Status HW_ADDREMOVE_KEYTABLE(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST *key)
{
    SEC_KEY_REQUEST request = *key;
    if (key->Operation == SEC_KEY_OP_ADD_PAIRWISE && key->Wcid < MAX_LEN_OF_MAC_TABLE) {
        u8 &sent = pAd->MacTab.Content[key->Wcid].SecConfig.KeysSent;
        // KeysSent counts from 1 to 255, and then from 1 again. 0 means that no pairwise key was queued yet.
        request.Number = sent = u8(sent % 0xFF + 1);
    }
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_KEY, HWCMD_ID_ADDREMOVE_KEYTABLE, request);
}

void install_or_remove_key(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST &key)
{
    const bool taken = send_with_one_retry([&] { return AsicAddRemoveKeyTab(pAd, &key); }) == STATUS_OK;
    if (key.Operation == SEC_KEY_OP_ADD_GROUP)
        handle_group_key_result(pAd, key, taken);
    else if (taken && key.Operation == SEC_KEY_OP_ADD_PAIRWISE)
        handle_installed_key(pAd, key);
    else if (key.Operation == SEC_KEY_OP_ADD_PAIRWISE) // without a key, the station's data would be sent unencrypted
        close_port_and_queue_disconnect(pAd, key.Wcid, key.PeerAddr);
}

void update_iveiv(VSMP_ADAPTER *pAd, const IVEIV_REQ &req) { AsicUpdateWCIDIVEIV(pAd, u8(req.Wcid), req.Iv, req.Eiv); }

void update_wcid_attr(VSMP_ADAPTER *pAd, const WCID_ATTR_REQ &req)
{
    AsicUpdateWcidAttributeEntry(pAd, req.BssIndex, req.KeyIdx, req.Cipher, req.Wcid, req.KeyType);
}

void insert_tr_entry(VSMP_ADAPTER *pAd, const TR_INSERT_REQ &req) { TRTableInsertEntry(pAd, req.Wcid, req.pEntry); }

Status HW_SET_BA_REC(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add, u32 session_type)
{
    return queue_hw_ctrl_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_BA_REC,
                                 BA_REC_REQ{wcid, tid, win_size, is_add, session_type, sn});
}

void HwCtrlSetBaRec(VSMP_ADAPTER *pAd, const BA_REC_REQ &req)
{
    LOG(LOG_HW, LOG_TRACE, "%s::CmdThread", __func__);
    if (AsicUpdateBASession(pAd, req.Wcid, req.Tid, req.Sn, req.WinSize, req.IsAdd, req.SessionType) == STATUS_OK ||
        !req.IsAdd)
        return;
    // The firmware refused a block-ack session that the peer already uses. A DELBA ends the session at the peer.
    if (req.SessionType == BA_SESSION_ORIGINATOR)
        BAOriSessionTearDown(pAd, req.Wcid, req.Tid, FALSE, FALSE);
    else
        BARecSessionTearDown(pAd, req.Wcid, req.Tid, FALSE);
}

void HW_GET_TX_STATISTIC(VSMP_ADAPTER *pAd, u32 fields, u8 wcid)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): Field = 0x%x, Wcid = %d", __func__, fields, wcid);
    post_hw_ctrl_request(pAd, HWCMD_TYPE_WIFISYS, HWCMD_ID_GET_TX_STATISTIC, TX_STATISTIC_REQ{fields, wcid});
}

Status query_and_add_tx_statistic(VSMP_ADAPTER *pAd, u32 fields, u8 wcid, TX_STATISTIC *reply)
{
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return STATUS_FAIL;
    const Status status = QlCmdGetTxStatistic(pAd, fields, wcid, reply);
    if (status != STATUS_OK || !(fields & TX_STATISTIC_COUNTS))
        return status;
    const u32 sent = reply->total, failed = reply->failed;
    BhLock guard{pAd->MacTabLock}; // private commands and the request thread may call this function at the same time
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    if (entry.EntryType != ENTRY_TYPE_FREE) {
        record_tx_results(&entry, sent, failed);
        if (fields & TX_STATISTIC_RATE)
            count_tx_by_mcs(&entry, rate_from_statistic(reply->last_rate),
                            sent + std::exchange(entry.UnratedTxCount, 0),
                            failed + std::exchange(entry.UnratedTxFailCount, 0));
    }
    STA_TX_COUNT &count = pAd->StaTxCount[wcid];
    // The first report covers an unknown time and isn't counted. ReadingNum wraps around, so every 256th report isn't
    // counted either.
    if (count.ReadingNum++ && failed < sent)
        count.SuccessCnt += sent - failed;
    return STATUS_OK;
}

Status update_tx_totals(VSMP_ADAPTER *pAd)
{
    constexpr u8 all_stations = 0;
    TX_STATISTIC sent;
    os_zero_mem(&sent, sizeof sent);
    if (!pAd->chipCap.fw_rate_adapt) // the driver adapts the rates, and AsicTxCntUpdate() counts the frames
        return STATUS_OK;
    if (const Status status = QlCmdGetTxStatistic(pAd, TX_STATISTIC_COUNTS, all_stations, &sent); status != STATUS_OK)
        return status;
    const u32 failed = std::min<u32>(sent.failed, sent.total);
    pAd->TxSuccessCount += sent.total - failed;
    pAd->TxFailCount += failed;
    pAd->TxCurBwCount += sent.cur_bw_total;
    pAd->TxOtherBwCount += sent.other_bw_total;
    return STATUS_OK;
}

void HwCtrlGetTxStatistic(VSMP_ADAPTER *pAd, const TX_STATISTIC_REQ &req)
{
    TX_STATISTIC reply{};
    if (query_and_add_tx_statistic(pAd, req.Fields, req.Wcid, &reply) != STATUS_OK)
        return;
    const u32 sent = reply.total, failed = reply.failed;
    LOG(LOG_HW, LOG_TRACE, "%s(): wcid(%d), TotalTxCnt(%u) - TotalTxFail(%u) = %u (%s)", __func__, req.Wcid, sent,
        failed, sent - failed, pAd->StaTxCount[req.Wcid].ReadingNum > 1 ? "Vaild" : "Invalid");
}
