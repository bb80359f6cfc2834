#include "ql_wifi/hw_ctrl/hw_ctrl_req.h"

#include "ql_wifi/embedded/ap/channel/ap_bgndscan.h"
#include "ql_wifi/embedded/ap/channel/ap_qload.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/stations/ap_security.h"
#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/common/tasks/cmd_queue.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_install.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/hw_ctrl.h"
#include "ql_wifi/hw_ctrl/links/wifi_sys_req.h"
#include "ql_wifi/hw_ctrl/radio/led.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wmm.h"
#include "ql_wifi/mac/mib.h"
#include "ql_wifi/mcu/cmd_cr4.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/txbf/airtime/vow.h"

#include <algorithm>
#include <utility>

static constexpr u32 LONG_WAIT_MS = 2000;

// Without a line of its own for a refusal.
template <class Record>
static int queue_quietly(VSMP_ADAPTER *pAd, u32 id, const Record &record, u32 wait_ms = 0)
{
    return HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_ASIC,
                                  .CmdId = id,
                                  .NeedWait = wait_ms != 0,
                                  .WaitTimeMs = wait_ms,
                                  .pData = &record,
                                  .DataLen = sizeof record});
}

int HW_SETTLE(VSMP_ADAPTER *pAd)
{
    return HwCtrlEnqueueCmd(pAd,
                            {.CmdType = HWCMD_TYPE_LED, .CmdId = HWCMD_ID_NOP, .NeedWait = TRUE, .WaitTimeMs = 30'000});
}

static int queue_bare(VSMP_ADAPTER *pAd, u32 id) { return HwCtrlEnqueueCmd(pAd, {HWCMD_TYPE_ASIC, id}); }

static int do_nothing(VSMP_ADAPTER *, HWCTRL_REQ *) { return 0; }

// --- stations ----------------------------------------------------------------------------------------------------
struct STA_ENTRY_REQ {
    u32 Wcid;
    u8 Addr[ADDR_LEN];
    u8 IsGroup, IsReset;
};

int VSMP_STA_ENTRY_ADD(VSMP_ADAPTER *pAd, u32 wcid, const u8 *addr, u8 is_group, u8 is_reset)
{
    STA_ENTRY_REQ req{.Wcid = wcid, .IsGroup = is_group, .IsReset = is_reset};
    os_move_mem(req.Addr, addr, ADDR_LEN);
    const u32 type = wcid < MAX_LEN_OF_MAC_TABLE ? pAd->MacTab.Content[wcid].EntryType : ENTRY_TYPE_FREE;
    const bool is_peer =
        type == ENTRY_TYPE_STA_CLIENT || type == ENTRY_TYPE_APCLI_ROOT || type == ENTRY_TYPE_REPEATER_CLI;
    return queue_quietly(pAd, HWCMD_ID_STA_ENTRY_ADD, req, is_peer ? LONG_WAIT_MS : 0);
}

static void add_sta_entry(VSMP_ADAPTER *pAd, const STA_ENTRY_REQ &req)
{
    if (req.Wcid > MAX_LEN_OF_MAC_TABLE) {
        LOG(LOG_HW, LOG_ERROR, "%s: there is no WCID %d", __func__, req.Wcid);
        return;
    }
    if (req.Wcid < MAX_LEN_OF_MAC_TABLE)
        pAd->StaTxCount[req.Wcid] = {};
    const auto send = [&] { return AsicUpdateRxWCIDTable(pAd, u16(req.Wcid), req.Addr, req.IsGroup, req.IsReset); };
    if (send_twice(send) != STATUS_OK)
        refuse_station(pAd, u8(req.Wcid));
}

int HW_SET_DEL_ASIC_WCID(VSMP_ADAPTER *pAd, u32 wcid)
{
    return queue_request(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_DEL_ASIC_WCID, wcid);
}

static void delete_wcid(VSMP_ADAPTER *pAd, const u32 &wcid)
{
    if (wcid < MAX_LEN_OF_MAC_TABLE || wcid == WCID_NONE)
        may_fail(AsicDelWcidTab(pAd, u8(wcid))); // it has been said again already
}

struct AAD_OM_REQ {
    u32 Wcid;
    u8 On;
};

int HW_SET_ASIC_WCID_AAD_OM(VSMP_ADAPTER *pAd, u32 wcid, u8 on)
{
    return queue_request(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_SET_ASIC_WCID_AAD_OM, AAD_OM_REQ{wcid, on});
}

int HW_ASK_ASIC_WCID_AAD_OM(VSMP_ADAPTER *pAd, u32 wcid, u8 on)
{
    return ask_request(pAd, HWCMD_TYPE_WTBL, HWCMD_ID_SET_ASIC_WCID_AAD_OM, AAD_OM_REQ{wcid, on});
}

static int set_aad_om(VSMP_ADAPTER *pAd, const AAD_OM_REQ &req) { return AsicSetWcidAAD_OM(pAd, u8(req.Wcid), req.On); }

int HW_ADDREMOVE_KEYTABLE(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST *key)
{
    SEC_KEY_REQUEST request = *key;
    if (key->Operation == SEC_KEY_OP_ADD_PAIRWISE && key->Wcid < MAX_LEN_OF_MAC_TABLE) {
        u8 &sent = pAd->MacTab.Content[key->Wcid].SecConfig.KeysSent;
        request.Number = sent = u8(sent % 0xFF + 1); // 0 is nobody's: it has no key
    }
    return queue_request(pAd, HWCMD_TYPE_KEY, HWCMD_ID_ADDREMOVE_KEYTABLE, request);
}

static void change_key(VSMP_ADAPTER *pAd, const SEC_KEY_REQUEST &key)
{
    const bool taken = send_twice([&] { return AsicAddRemoveKeyTab(pAd, &key); }) == STATUS_OK;
    if (key.Operation == SEC_KEY_OP_ADD_GROUP)
        group_key_answered(pAd, key, taken);
    else if (taken && key.Operation == SEC_KEY_OP_ADD_PAIRWISE)
        key_has_arrived(pAd, key);
    else if (key.Operation == SEC_KEY_OP_ADD_PAIRWISE) // who is let in all the same is talked to in clear
        shut_out(pAd, key.Wcid, key.PeerAddr);
}

struct IVEIV_REQ {
    u32 Wcid, Iv, Eiv;
};
static void update_iveiv(VSMP_ADAPTER *pAd, const IVEIV_REQ &req)
{
    AsicUpdateWCIDIVEIV(pAd, u8(req.Wcid), req.Iv, req.Eiv);
}

struct WCID_ATTR_REQ {
    u8 BssIndex, KeyIdx, Cipher, Wcid, KeyType;
};
static void update_wcid_attr(VSMP_ADAPTER *pAd, const WCID_ATTR_REQ &req)
{
    AsicUpdateWcidAttributeEntry(pAd, req.BssIndex, req.KeyIdx, req.Cipher, req.Wcid, req.KeyType);
}

struct TR_INSERT_REQ {
    u8 Wcid;
    MAC_TABLE_ENTRY *pEntry;
};
static void insert_tr_entry(VSMP_ADAPTER *pAd, const TR_INSERT_REQ &req)
{
    TRTableInsertEntry(pAd, req.Wcid, req.pEntry);
}

struct BA_REC_REQ {
    u8 Wcid, Tid, WinSize, IsAdd;
    u32 SessionType;
    u16 Sn;
};

int HW_SET_BA_REC(VSMP_ADAPTER *pAd, u8 wcid, u8 tid, u16 sn, u8 win_size, u8 is_add, u32 session_type)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_BA_REC,
                         BA_REC_REQ{wcid, tid, win_size, is_add, session_type, sn});
}

static void HwCtrlSetBaRec(VSMP_ADAPTER *pAd, const BA_REC_REQ &req)
{
    LOG(LOG_HW, LOG_TRACE, "%s::CmdThread", __func__);
    if (AsicUpdateBASession(pAd, req.Wcid, req.Tid, req.Sn, req.WinSize, req.IsAdd, req.SessionType) == STATUS_OK ||
        !req.IsAdd)
        return;
    // The peer counts on an agreement that the firmware does not keep: it hears that there is none.
    if (req.SessionType == BA_SESSION_ORIGINATOR)
        BAOriSessionTearDown(pAd, req.Wcid, req.Tid, FALSE, FALSE);
    else
        BARecSessionTearDown(pAd, req.Wcid, req.Tid, FALSE);
}

struct TX_STATISTIC_REQ {
    u32 Fields;
    u8 Wcid;
};

int HW_GET_TX_STATISTIC(VSMP_ADAPTER *pAd, u32 fields, u8 wcid)
{
    LOG(LOG_HW, LOG_TRACE, "%s(): Field = 0x%x, Wcid = %d", __func__, fields, wcid);
    return queue_request(pAd, HWCMD_TYPE_WIFISYS, HWCMD_ID_GET_TX_STATISTIC, TX_STATISTIC_REQ{fields, wcid});
}

int ask_tx_statistic(VSMP_ADAPTER *pAd, u32 fields, u8 wcid, TX_STATISTIC *reply)
{
    if (wcid >= MAX_LEN_OF_MAC_TABLE)
        return STATUS_FAIL;
    const int status = QlCmdGetTxStatistic(pAd, fields, wcid, reply);
    if (status != STATUS_OK || !(fields & TX_STATISTIC_COUNTS))
        return status;
    const u32 sent = reply->total, failed = reply->failed;
    BhLock guard{pAd->MacTabLock}; // a command and the thread of requests may both ask
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    if (entry.EntryType != ENTRY_TYPE_FREE) {
        add_sent(&entry, sent, failed);
        if (fields & TX_STATISTIC_RATE)
            count_by_mcs(&entry, reported_rate(reply->last_rate), sent + std::exchange(entry.UnratedTxCount, 0),
                         failed + std::exchange(entry.UnratedTxFailCount, 0));
    }
    STA_TX_COUNT &count = pAd->StaTxCount[wcid];
    if (count.ReadingNum++ && failed < sent) // the first one is of who knows when
        count.SuccessCnt += sent - failed;
    return STATUS_OK;
}

int ask_sent_totals(VSMP_ADAPTER *pAd)
{
    constexpr u8 all_stations = 0;
    TX_STATISTIC sent;
    os_zero_mem(&sent, sizeof sent);
    if (!pAd->chipCap.fw_rate_adapt) // then the driver counts by itself
        return STATUS_OK;
    if (const int status = QlCmdGetTxStatistic(pAd, TX_STATISTIC_COUNTS, all_stations, &sent))
        return status;
    const u32 failed = std::min<u32>(sent.failed, sent.total);
    pAd->TxSuccessCount += sent.total - failed;
    pAd->TxFailCount += failed;
    pAd->TxCurBwCount += sent.cur_bw_total;
    pAd->TxOtherBwCount += sent.other_bw_total;
    return STATUS_OK;
}

static void HwCtrlGetTxStatistic(VSMP_ADAPTER *pAd, const TX_STATISTIC_REQ &req)
{
    TX_STATISTIC reply{};
    if (ask_tx_statistic(pAd, req.Fields, req.Wcid, &reply) != STATUS_OK)
        return;
    const u32 sent = reply.total, failed = reply.failed;
    LOG(LOG_HW, LOG_TRACE, "%s(): wcid(%d), TotalTxCnt(%u) - TotalTxFail(%u) = %u (%s)", __func__, req.Wcid, sent,
        failed, sent - failed, pAd->StaTxCount[req.Wcid].ReadingNum > 1 ? "Vaild" : "Invalid");
}

// --- interfaces --------------------------------------------------------------------------------------------------
int HW_UPDATE_BSSINFO(VSMP_ADAPTER *pAd, BSS_INFO_ARGUMENT bss)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_UPDATE_BSSINFO, bss);
}

static int HwCtrlUpdateBssInfo(VSMP_ADAPTER *pAd, const BSS_INFO_ARGUMENT &bss)
{
    LOG(LOG_HW, LOG_TRACE, "%s::CmdThread", __func__);
    return AsicBssInfoUpdate(pAd, bss);
}

struct SLOT_TIME_REQ {
    u8 UseShort, Channel;
    WDEV *pWdev;
};

int HW_SET_SLOTTIME(VSMP_ADAPTER *pAd, u8 use_short, u8 channel, WDEV *wdev)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_SLOTTIME, SLOT_TIME_REQ{use_short, channel, wdev});
}

static void set_slot_time(VSMP_ADAPTER *pAd, const SLOT_TIME_REQ &req)
{
    AsicSetSlotTime(pAd, req.UseShort, req.Channel);
}

struct RTS_THLD_REQ {
    WDEV *pWdev;
    u32 PktThld, LenThld;
};

int HW_SET_RTS_THLD(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    return queue_request(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{wdev, pkt_thld, len_thld});
}

int HW_ASK_RTS_THLD(VSMP_ADAPTER *pAd, WDEV *wdev, u8 pkt_thld, u32 len_thld)
{
    return ask_request(pAd, HWCMD_TYPE_RTS, HWCMD_ID_SET_RTS_THLD, RTS_THLD_REQ{wdev, pkt_thld, len_thld});
}

static int set_rts_thld(VSMP_ADAPTER *pAd, const RTS_THLD_REQ &req)
{
    return AsicUpdateRtsThld(pAd, req.pWdev, u8(req.PktThld), req.LenThld);
}

struct PBC_REQ {
    WDEV *pWdev;
    MAC_TABLE_ENTRY *pEntry;
    u8 Type;
};

int HW_SET_PBC_CTRL(VSMP_ADAPTER *pAd, WDEV *wdev, MAC_TABLE_ENTRY *entry, u8 type)
{
    return queue_request(pAd, HWCMD_TYPE_PBC, HWCMD_ID_SET_PBC_CTRL, PBC_REQ{wdev, entry, type});
}

static void control_packet_budget(VSMP_ADAPTER *pAd, const PBC_REQ &req)
{
    const u8 bss = req.pWdev ? req.pWdev->bss_info_argument.BssIndex : 0xFF;
    may_fail(QlCmdPktBudgetCtrl(pAd, bss, req.pEntry ? req.pEntry->wcid : 0xFFFF, req.Type)); // the default serves
}

// --- beacons -----------------------------------------------------------------------------------------------------
struct BEACON_UPDATE_REQ {
    WDEV *pWdev;
    u8 Reason;
};

int HW_BECON_UPDATE(VSMP_ADAPTER *pAd, WDEV *wdev, u8 reason)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_BECON_UPDATE, BEACON_UPDATE_REQ{wdev, reason});
}

// They have no beacon that a new width or centre of their radio would end in.
static void follow_links(VSMP_ADAPTER *pAd, const WDEV *changed)
{
    for (APCLI_ENTRY &link : pAd->ApCfg.ApCliTab)
        if (HcGetBandByWdev(&link.wdev) == HcGetBandByWdev(changed))
            may_fail(renew_bss_record(pAd, &link.wdev)); // it is told again
}

static void HwCtrlHandleUpdateBeacon(VSMP_ADAPTER *pAd, const BEACON_UPDATE_REQ &req)
{
    switch (req.Reason) {
    case BCN_REASON_IE_CHANGE:
        if (!req.pWdev) {
            LOG(LOG_PROTO, LOG_ERROR, "%s, Reason is IE_CHANGE but no wdev!!!!", __func__);
            break;
        }
        MakeBeacon(pAd, req.pWdev, FALSE);
        follow_links(pAd, req.pWdev);
        break;
    case BCN_REASON_PERIODIC:
        QBSS_LoadUpdate(pAd, VSMP_GetCurrentSystemTick(nullptr));
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_PERIODIC);
        break;
    }
}

struct BCN_OFFLOAD_REQ {
    u8 WdevIdx;
    u32 Len;
    u8 Enable, IsTim;
    u32 TimPos, CsaPos;
};

int HW_SET_BCN_OFFLOAD(VSMP_ADAPTER *pAd, u8 wdev_idx, u32 len, u8 enable, u8 is_tim, u32 tim_pos, u32 csa_pos)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_BCN_OFFLOAD,
                         BCN_OFFLOAD_REQ{wdev_idx, len, enable, is_tim, tim_pos, csa_pos});
}

// The packet may be composed anew at any time: the copy is made with bottom halves off, and what was composed since the
// request goes out by its own length and places.
static bool copy_template(const VSMP_ADAPTER *pAd, const BCN_BUF &buf, const BCN_OFFLOAD_REQ &req, BCN_OFFLOAD *offload)
{
    BhOff guard;
    const NDIS_PACKET *packet = req.IsTim ? buf.tim_buf.TimPkt : buf.BeaconPkt;
    u32 len = req.Len;
    if (!req.IsTim && req.Enable && buf.BeaconLen) {
        const u32 descriptor = pAd->chipCap.tx_hw_hdr_len;
        len = buf.BeaconLen;
        offload->tim_pos = u16(buf.TimIELocationInBeacon + descriptor);
        offload->csa_pos = u16(buf.CsaIELocationInBeacon + descriptor);
    }
    if (!packet || len > sizeof offload->frame || len > u32(packet->end - packet->data))
        return false;
    os_move_mem(offload->frame, packet->data, len);
    offload->len = u16(len);
    return true;
}

static void HwCtrlSetBcnOffload(VSMP_ADAPTER *pAd, const BCN_OFFLOAD_REQ &req)
{
    WDEV *wdev = wdev_at(pAd, req.WdevIdx);
    if (!wdev) {
        LOG(LOG_HW, LOG_ERROR, "%s(): no interface in slot %d", __func__, req.WdevIdx);
        return;
    }
    if (req.IsTim && (!pAd->chipCap.bcn_offload || !wdev->bcn_buf.tim_buf.TimPkt)) {
        LOG(LOG_ANY, LOG_ERROR, "%s(): tim_buf is NULL!", __func__);
        return;
    }

    BCN_OFFLOAD offload{.omac_idx = wdev->OmacIdx,
                        .enable = req.Enable,
                        .band = HcGetBandByWdev(wdev),
                        .is_tim = req.IsTim,
                        .csa_pos = u16(req.CsaPos),
                        .tim_pos = u16(req.TimPos),
                        .csa_count = req.IsTim ? u8(0) : wdev->bcn_buf.CsaCount};
    // A frame that is cut off is worse than the one on the air. To stop that needs no template.
    if (!copy_template(pAd, wdev->bcn_buf, req, &offload) && req.Enable) {
        LOG(LOG_HW, LOG_ERROR, "%s(): no template of %d bytes in slot %d", __func__, req.Len, req.WdevIdx);
        return;
    }
    const auto send = [&] { return QlCmdBcnOffloadSet(pAd, offload); };
    const int status = req.Enable ? send() : send_twice(send); // a beacon ends now: its BSS closes next
    if (status != STATUS_OK)
        wdev->bcn_buf.TellAgain = TRUE;
    wdev->bcn_buf.StaysOnAir = status != STATUS_OK && !req.Enable;
}

// --- TX burst ----------------------------------------------------------------------------------------------------
struct TX_BURST_REQ {
    WDEV *pWdev;
    u8 Priority, Ac;
    u16 Txop;
    u8 Enable;
};
static constexpr u16 BURST_TXOP = 0x60, EXT_BURST_TXOP = 0x80;
static constexpr u32 BURST_HW_AC = 1; // best effort, as the hardware counts

static u16 burst_txop(const VSMP_ADAPTER *pAd) { return pAd->ExtTxBurst ? EXT_BURST_TXOP : BURST_TXOP; }

int HW_SET_TX_BURST(VSMP_ADAPTER *pAd, WDEV *wdev, u8 ac, u8 priority, u16 txop, u8 enable)
{
    if (!wdev)
        return HWCTRL_STATUS_OK;
    LOG(LOG_ANY, LOG_TRACE, "<caller: %pS>\n -%s: enable=%x, ac_type=%x, prio=%x, txop=%x", __builtin_return_address(0),
        __func__, enable, ac, priority, txop);
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_TX_BURST, TX_BURST_REQ{wdev, priority, ac, txop, enable});
}

int VSMP_SET_TX_BURST(VSMP_ADAPTER *pAd, WDEV *wdev, u8 enable)
{
    const u16 txop = burst_txop(pAd);
    LOG(LOG_ANY, LOG_TRACE, "%pS, %s: enable=%x, txop=%x", __builtin_return_address(0), __func__, enable, txop);
    pAd->chipCap.tx_burst_txop = txop;
    return ask_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_SET_TX_BURST,
                       TX_BURST_REQ{.pWdev = wdev, .Txop = enable ? txop : u16(0), .Enable = enable});
}

// What all interfaces ask for that share the queues. The highest priority wins.
static int merge_tx_burst(VSMP_ADAPTER *pAd, const EDCA_SET *edca)
{
    u32 prios = 0;
    u16 txop[TX_BURST_PRIO_NUM] = {};
    const auto each_sharer = [&](auto act) {
        for (WDEV *wdev : pAd->wdev_list)
            if (wdev && HcGetEdca(pAd, wdev) == edca)
                act(wdev);
    };
    each_sharer([&](const WDEV *wdev) {
        prios |= wdev->asked.TxBurstPrios;
        for (u32 prio = 0; prio < TX_BURST_PRIO_NUM; prio++)
            if (wdev->asked.TxBurstPrios >> prio & 1)
                txop[prio] = std::max(txop[prio], wdev->asked.TxBurstTxop[prio]);
    });
    each_sharer([&](WDEV *wdev) {
        wdev->bss_info_argument.PrioBitmap = prios;
        os_move_mem(wdev->bss_info_argument.TxopArray, txop, sizeof txop);
    });
    const u32 highest = prios ? 31 - __builtin_clz(prios) : 0;
    return AsicSetWmmParam(pAd, edca->WmmSet, BURST_HW_AC, WMM_PARAM_TXOP, txop[highest]);
}

static int HwCtrlSetTxBurst(VSMP_ADAPTER *pAd, const TX_BURST_REQ &req)
{
    if (!req.pWdev || req.Priority >= TX_BURST_PRIO_NUM)
        return HWCTRL_STATUS_FAIL;
    IF_HW_CTRL &asked = req.pWdev->asked;
    if (req.Enable) {
        asked.TxBurstPrios |= 1u << req.Priority;
        asked.TxBurstTxop[req.Priority] = req.Txop;
    } else {
        asked.TxBurstPrios &= ~(1u << req.Priority);
    }
    const EDCA_SET *edca = HcGetEdca(pAd, req.pWdev);
    return edca ? merge_tx_burst(pAd, edca) : HWCTRL_STATUS_OK;
}

void leave_edca_set(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const EDCA_SET *edca = HcGetEdca(pAd, wdev);
    HcReleaseEdca(pAd, wdev);
    if (edca && edca->RfCnt)
        may_fail(merge_tx_burst(pAd, edca)); // no burst
}

void set_link_tx_burst(VSMP_ADAPTER *pAd, WDEV *wdev, u8 enable)
{
    if (!wdev)
        return;
    const TX_BURST_REQ req{.pWdev = wdev,
                           .Ac = 2,
                           .Txop = enable && pAd->CommonCfg.bEnableTxBurst ? burst_txop(pAd) : u16(0),
                           .Enable = enable};
    LOG(LOG_HW, LOG_TRACE, "<caller: %pS>\n -%s: prio=%x, level=%x, enable=%x", __builtin_return_address(0), __func__,
        req.Priority, req.Txop, enable);
    HwCtrlSetTxBurst(pAd, req);
}

// --- protection --------------------------------------------------------------------------------------------------
static void add_protection(VSMP_ADAPTER *pAd, u32 modes, PROTECT_CFG *cfg)
{
    const u8 on_5g = cfg->band; // the second band alone has 80 MHz
    if (modes & PROTECT_ERP)
        cfg->erp = 31;
    if (modes & (PROTECT_NON_MEMBER | PROTECT_NON_HT_MIX))
        cfg->mm = cfg->gf = cfg->bw40 = 1;
    if (modes & PROTECT_HT20)
        cfg->bw40 = 1;
    if (modes & PROTECT_GF)
        cfg->gf = 1;
    if (modes & (PROTECT_NON_MEMBER | PROTECT_NON_HT_MIX | PROTECT_GF))
        cfg->bw80 |= on_5g;
    if (modes & PROTECT_LONG_NAV || flags_any(&pAd->Flags, fVSMP_ADAPTER_RDG_ACTIVE))
        cfg->long_nav = 1;
    if (modes & PROTECT_RIFS)
        cfg->long_nav = cfg->rifs = 1;
    if (modes & PROTECT_UNDEFINED)
        LOG(LOG_HW, LOG_ERROR, "[ERROR] NOT Defined HT Protection!");
}

static void HwCtrlUpdateProtect(VSMP_ADAPTER *pAd)
{
    constexpr AsicOp update{"HwCtrlUpdateProtect", &ARCH_OPS::archUpdateProtect};
    const bool both_bands = pAd->CommonCfg.dbdc_mode;
    PROTECT_CFG cfg[HDEV_BAND_NUM] = {{.band = 0}, {.band = 1}};
    for (const WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !wdev->if_up_down_state)
            continue;
        const u32 modes = wdev->asked.ProtectModes | wdev->asked.ManualProtect;
        if (modes & PROTECT_FORCE_RTS) // forced by hand: both bands stay as they are
            return;
        add_protection(pAd, modes, &cfg[both_bands && HcGetBandByWdev(wdev) == 1]);
    }

    int &refused = pAd->HwCtrl.ProtectRefused; // the next second tries again
    refused = update(pAd, &cfg[0]);
    if (both_bands)
        refused |= update(pAd, &cfg[1]);
}

int HW_ASK_PROTECTION(VSMP_ADAPTER *pAd)
{
    pAd->HwCtrl.ProtectRefused = STATUS_OK; // forced by hand, nobody is asked
    const int status = HwCtrlSetFlag(pAd, HWCTRL_FLAG_UPDATE_PROTECT);
    return status == HWCTRL_STATUS_OK && HW_SETTLE(pAd) == HWCTRL_STATUS_OK ? pAd->HwCtrl.ProtectRefused
                                                                            : int(HWCTRL_STATUS_FAIL);
}

// --- radio -------------------------------------------------------------------------------------------------------
struct BAND_SWITCH_REQ {
    u8 Band, On;
};

int VSMP_RADIO_ON_OFF_CTRL(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    return ask_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_RADIO_ON_OFF_CTRL, BAND_SWITCH_REQ{band, on});
}

static int switch_radio(VSMP_ADAPTER *pAd, const BAND_SWITCH_REQ &req)
{
    const int refused = AsicRadioOnOffCtrl(pAd, req.Band, req.On == RADIO_CTRL_ON);
    return refused ? HWCTRL_STATUS_FAIL : HWCTRL_STATUS_OK;
}

int VSMP_GREENAP_ON_OFF_CTRL(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    const int status = queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_GREENAP_ON_OFF_CTRL, BAND_SWITCH_REQ{band, on});
    if (status != HWCTRL_STATUS_OK)
        LOG(LOG_PROTO, LOG_ERROR, "%s::Failed to enqueue cmd", __func__);
    return status;
}

static void switch_green_ap(VSMP_ADAPTER *pAd, const BAND_SWITCH_REQ &req)
{
    const bool on = req.On == 1;
    if (AsicGreenAPOnOffCtrl(pAd, req.Band, on) != STATUS_OK)
        HcSetGreenAPActiveByBand(pAd, req.Band, !on); // the next station that comes or goes asks again
}

int VSMP_SET_THERMAL_RADIO_OFF(VSMP_ADAPTER *pAd) { return queue_bare(pAd, HWCMD_ID_SET_THERMAL_RADIO_OFF); }

// Switching the radio off waits for requests to this very thread: another one does it.
static int HwCtrlThermalProtRadioOff(VSMP_ADAPTER *pAd, HWCTRL_REQ *)
{
    LOG(LOG_HW, LOG_ERROR, "%s:", __func__);
    const int status = VSEnqueueInternalCmd(pAd, CMDTHREAD_THERMAL_RADIO_OFF, nullptr, 0);
    if (status)
        LOG(LOG_HW, LOG_ERROR, "%s: the radio stays on, status %d", __func__, status);
    return status;
}

static int thermal_radio_off(VSMP_ADAPTER *pAd, CMDQ_ELEM *)
{
    u32 done = 0; // bands
    for (WDEV *wdev : pAd->wdev_list) {
        if (!wdev || !wdev->if_up_down_state || !HcIsRadioAcq(wdev))
            continue;
        const u32 band = 1u << HcGetBandByWdev(wdev);
        if (!(done & band) && !switch_radio_of(pAd, wdev, FALSE))
            LOG(LOG_HW, LOG_ERROR, "%s: the radio of wdev_idx %d stays on", __func__, wdev->wdev_idx);
        done |= band;
    }
    return 0;
}

const CMD_HDLR_ROW hw_ctrl_commands[] = {{CMDTHREAD_THERMAL_RADIO_OFF, thermal_radio_off}, {CMDTHREAD_END}};

int VSMP_GET_TEMPERATURE(VSMP_ADAPTER *pAd, u32 *temperature)
{
    *temperature = 0;
    return HwCtrlEnqueueCmd(pAd, {.CmdType = HWCMD_TYPE_ASIC,
                                  .CmdId = HWCMD_ID_GET_TEMPERATURE,
                                  .NeedWait = TRUE,
                                  .pRspBuf = temperature,
                                  .RspBufLen = sizeof *temperature});
}

static int get_temperature(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    u32 temperature = 0;
    const int status = QlCmdGetThermalSensorResult(pAd, 0, &temperature);
    if (status == 0)
        HwCtrlRespond(pAd, req, &temperature, sizeof temperature);
    return status;
}

constexpr u32 REG_EXP_ACK_TIME = 0x1380;
template <u32 Value>
static int set_ack_time(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    LOG(LOG_HW, LOG_TRACE,
        req->CmdId == HWCMD_ID_AP_ADJUST_EXP_ACK_TIME ? "CmdThread::CMDTHREAD_AP_ADJUST_EXP_ACK_TIME  "
                                                      : "CmdThread::CMDTHREAD_AP_RECOVER_EXP_ACK_TIME  ");
    reg_write(pAd, REG_EXP_ACK_TIME, Value);
    return 0;
}

// --- counters ----------------------------------------------------------------------------------------------------
int VSMP_UPDATE_RAW_COUNTER(VSMP_ADAPTER *pAd)
{
    return HW_CTRL_BASIC_ENQ(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_UPDATE_RAW_COUNTER, 0, nullptr);
}

static int HwCtrlUpdateRawCounters(VSMP_ADAPTER *pAd, HWCTRL_REQ *)
{
    LOG(LOG_HW, LOG_INFO, "%s(line:%d)", __func__, __LINE__);
    return NICUpdateRawCounters(pAd);
}

int NICUpdateRawCountersNew(VSMP_ADAPTER *pAd)
{
    const int status = HW_CTRL_BASIC_ENQ(pAd, HWCMD_TYPE_RAW_COUNTER, HWCMD_ID_NIC_UPDATE_RAW_COUNTERS, 0, nullptr);
    if (status != HWCTRL_STATUS_OK)
        LOG(LOG_PROTO, LOG_ERROR, "%s::Failed to enqueue cmd", __func__);
    return status;
}

static int update_raw_counters(VSMP_ADAPTER *pAd, HWCTRL_REQ *) { return NICUpdateRawCounters(pAd); }

int VSMP_SET_UPDATE_RSSI(VSMP_ADAPTER *pAd) { return queue_bare(pAd, HWCMD_ID_SET_UPDATE_RSSI); }

static int update_rssi(VSMP_ADAPTER *pAd, HWCTRL_REQ *)
{
    RssiUpdate(pAd);
    return 0;
}

// --- airtime -----------------------------------------------------------------------------------------------------
struct STA_DWRR_REQ {
    u8 Wcid, Group;
};

int VSMP_SET_STA_DWRR(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return queue_quietly(pAd, HWCMD_ID_SET_STA_DWRR, STA_DWRR_REQ{entry->wcid, vow_group_of(entry)});
}

static void HwCtrlSetStaDWRR(VSMP_ADAPTER *pAd, const STA_DWRR_REQ &req)
{
    LOG(LOG_HW, LOG_INFO, "%s: group %d, staid %d", __func__, req.Group, req.Wcid);
    may_fail(vow_set_client(pAd, req.Group, req.Wcid)); // it shares with all others
}

struct DWRR_QUANTUM_REQ {
    u8 Restore, Quantum;
};
static constexpr u32 VOW_DRR_QUANTUM_ALL = 0x28;

int VSMP_SET_STA_DWRR_QUANTUM(VSMP_ADAPTER *pAd, u8 restore, u8 quantum)
{
    return queue_quietly(pAd, HWCMD_ID_SET_STA_DWRR_QUANTUM, DWRR_QUANTUM_REQ{restore, quantum});
}

static void HwCtrlSetStaDWRRQuantum(VSMP_ADAPTER *pAd, const DWRR_QUANTUM_REQ &req)
{
    LOG(LOG_HW, LOG_TRACE, "\33[31m%s: restore %d, quantum %d\33[m", __func__, req.Restore, req.Quantum);
    VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    if (req.Restore)
        vow_restore_quanta(pAd);
    else
        os_fill_mem(cfg.vow_sta_dwrr_quantum, VOW_WATF_LEVEL_NUM, req.Quantum);
    const int status = vow_set_sta(pAd, WCID_NONE, VOW_DRR_QUANTUM_ALL);
    LOG(LOG_HW, LOG_TRACE, "\33[31m%s: ret %d\33[m", __func__, status);
}

// --- client links ------------------------------------------------------------------------------------------------
int HW_APCLI_BF_CAP_CONFIG(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_APCLI_BF_CAP_CONFIG, *entry);
}

static int update_client_bf_cap(VSMP_ADAPTER *pAd, HWCTRL_REQ *req)
{
    AsicUpdateClientBfCap(pAd, static_cast<MAC_TABLE_ENTRY *>(req->pData));
    return 0;
}

int HW_APCLI_BF_REPEATER_CONFIG(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_APCLI_BF_REPEATER_CONFIG, *entry);
}

static void free_cloned_bf_entry(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    may_fail(AsicTxBfReptClonedStaToNormalSta(pAd, entry.wcid, entry.ReptCliIdx)); // it keeps a beam of its own
}

int HW_STA_BF_SOUNDING_ADJUST(VSMP_ADAPTER *pAd, u32 first, u32 second)
{
    const u32 values[] = {first, second};
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_STA_BF_SOUNDING_ADJUST, values);
}

int HW_AP_TXBF_TX_APPLY(VSMP_ADAPTER *pAd, u8 enable)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_AP_TXBF_TX_APPLY, enable);
}

static void apply_tx_bf(VSMP_ADAPTER *pAd, const u8 &enable) { BfSwitch(pAd, enable); }

struct ADD_REPT_REQ {
    WDEV *pWdev;
    u8 Addr[ADDR_LEN];
};

static void count_pending(VSMP_ADAPTER *pAd, const WDEV *wdev, s32 change)
{
    BhOff guard;
    pAd->ReptInsertPending[wdev->func_idx % MAX_APCLI_NUM] += u32(change);
}

// Counted before it is queued: the thread may be done with it before the sender goes on.
int HW_ADD_REPT_ENTRY(VSMP_ADAPTER *pAd, WDEV *wdev, const u8 *addr)
{
    ADD_REPT_REQ req{.pWdev = wdev};
    os_move_mem(req.Addr, addr, ADDR_LEN);
    count_pending(pAd, wdev, 1);
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_ADD_REPT_ENTRY, req);
}

static void forget_pending(VSMP_ADAPTER *pAd, const void *data)
{
    count_pending(pAd, static_cast<const ADD_REPT_REQ *>(data)->pWdev, -1);
}

static void add_rept_entry(VSMP_ADAPTER *pAd, const ADD_REPT_REQ &req)
{
    count_pending(pAd, req.pWdev, -1);
    VSMPInsertRepeaterEntry(pAd, req.pWdev, req.Addr);
}

struct REMOVE_REPT_REQ {
    u8 Link, CliIdx;
};

int HW_REMOVE_REPT_ENTRY(VSMP_ADAPTER *pAd, u8 link, u8 cli_idx)
{
    return queue_request(pAd, HWCMD_TYPE_ASIC, HWCMD_ID_REMOVE_REPT_ENTRY, REMOVE_REPT_REQ{link, cli_idx});
}

static void remove_rept_entry(VSMP_ADAPTER *pAd, const REMOVE_REPT_REQ &req)
{
    VSMPRemoveRepeaterEntry(pAd, req.Link, req.CliIdx);
}

// --- LED ---------------------------------------------------------------------------------------------------------
static void HwCtrlSetLEDStatus(VSMP_ADAPTER *pAd, const u8 &status)
{
    VSMPSetLEDStatus(pAd, status);
    LOG(LOG_HW, LOG_TRACE, "%s: CMDTHREAD_SET_LED_STATUS (LEDStatus = %d)", __func__, status);
}

// --- rows, in the order of the statistics ------------------------------------------------------------------------
HWCTRL_TABLE_ROW asic_requests[] = {
    {HWCMD_ID_UPDATE_RAW_COUNTER, HwCtrlUpdateRawCounters},
    {HWCMD_ID_STA_ENTRY_ADD, on_record<add_sta_entry>},
    {HWCMD_ID_APCLI_BF_CAP_CONFIG, update_client_bf_cap},
    {HWCMD_ID_APCLI_BF_REPEATER_CONFIG, on_record<free_cloned_bf_entry>},
    {HWCMD_ID_STA_BF_SOUNDING_ADJUST, do_nothing},
    {HWCMD_ID_AP_TXBF_TX_APPLY, on_record<apply_tx_bf>},
    {HWCMD_ID_TR_TABLE_INSERT, on_record<insert_tr_entry>},
    {HWCMD_ID_SET_BA_REC, on_record<HwCtrlSetBaRec>},
    {HWCMD_ID_UPDATE_BSSINFO, on_record<HwCtrlUpdateBssInfo>},
    {HWCMD_ID_BECON_UPDATE, on_record<HwCtrlHandleUpdateBeacon>},
    {HWCMD_ID_SET_TX_BURST, on_record<HwCtrlSetTxBurst>},
    {HWCMD_ID_AP_ADJUST_EXP_ACK_TIME, set_ack_time<0x005400CA>},
    {HWCMD_ID_AP_RECOVER_EXP_ACK_TIME, set_ack_time<0x002400CA>},
    {HWCMD_ID_SET_STA_DWRR, on_record<HwCtrlSetStaDWRR>},
    {HWCMD_ID_SET_STA_DWRR_QUANTUM, on_record<HwCtrlSetStaDWRRQuantum>},
    {HWCMD_ID_SET_UPDATE_RSSI, update_rssi},
    {HWCMD_ID_GET_TEMPERATURE, get_temperature},
    {HWCMD_ID_SET_SLOTTIME, on_record<set_slot_time>},
    {HWCMD_ID_SET_BCN_OFFLOAD, on_record<HwCtrlSetBcnOffload>},
    {HWCMD_ID_ADD_REPT_ENTRY, on_record<add_rept_entry>, 0, forget_pending},
    {HWCMD_ID_REMOVE_REPT_ENTRY, on_record<remove_rept_entry>},
    {HWCMD_ID_SET_THERMAL_RADIO_OFF, HwCtrlThermalProtRadioOff},
    {HWCMD_ID_RADIO_ON_OFF_CTRL, on_record<switch_radio>},
    {HWCMD_ID_GREENAP_ON_OFF_CTRL, on_record<switch_green_ap>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW key_requests[] = {
    {HWCMD_ID_ADDREMOVE_KEYTABLE, on_record<change_key>},
    {HWCMD_ID_SET_WCID_SEC_INFO, do_nothing},
    {HWCMD_ID_UPDATE_WCID_ATTR, on_record<update_wcid_attr>},
    {HWCMD_ID_UPDATE_WCID_IVEIV, on_record<update_iveiv>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW led_requests[] = {
    {HWCMD_ID_NOP, do_nothing},
    {HWCMD_ID_SET_LED_STATUS, on_record<HwCtrlSetLEDStatus>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW wtbl_requests[] = {
    {HWCMD_ID_DEL_ASIC_WCID, on_record<delete_wcid>},
    {HWCMD_ID_SET_ASIC_WCID_AAD_OM, on_record<set_aad_om>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW raw_counter_requests[] = {
    {HWCMD_ID_NIC_UPDATE_RAW_COUNTERS, update_raw_counters},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW tx_statistic_requests[] = {
    {HWCMD_ID_GET_TX_STATISTIC, on_record<HwCtrlGetTxStatistic>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW pbc_requests[] = {
    {HWCMD_ID_SET_PBC_CTRL, on_record<control_packet_budget>},
    {HWCMD_ID_END},
};

HWCTRL_TABLE_ROW rts_requests[] = {
    {HWCMD_ID_SET_RTS_THLD, on_record<set_rts_thld>},
    {HWCMD_ID_END},
};

HWCTRL_FLAG_ROW hw_ctrl_flags[] = {
    {HWCTRL_FLAG_UPDATE_PROTECT, HwCtrlUpdateProtect},
    {HWCTRL_FLAG_END},
};
