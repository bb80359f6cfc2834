#include "ql_wifi/embedded/ap/stations/ap_disconnect.h"

#include "ql_wifi/embedded/ap/stations/ap_auth.h"
#include "ql_wifi/embedded/ap/stations/ap_dot1x.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"

void APMlmeDisassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    if (Elem->MsgLen < sizeof(DEAUTH_REQ))
        return;
    DEAUTH_REQ request;
    os_move_mem(&request, Elem->Msg, sizeof request);
    const MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, request.Addr);
    if (pEntry)
        APMlmeKickOutSta(pAd, request.Addr, pEntry->wcid, request.Reason);
}

void APPeerDisassocReqAction(VSMP_ADAPTER *pAd, MLME_QUEUE_ELEM *Elem)
{
    const FrameView frame{
        std::span(Elem->Msg).first(Elem->MsgLen < sizeof Elem->Msg ? Elem->MsgLen : sizeof Elem->Msg)};
    if (!frame.has(DISASSOC_LEN))
        return;
    const u8 *addr1 = &frame.left[4], *a = &frame.left[10];
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - 1 receive DIS-ASSOC request \n");
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - receive DIS-ASSOC(seq-%d) request from %pM, reason=%d\n", frame.get_le16(22) >> 4,
        a, frame.get_le16(24));

    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, a);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || Elem->Wcid >= HcGetMaxStaNum(pAd))
        return;
    if (!os_equal_mem(addr1, pEntry->wdev->if_addr, ADDR_LEN)) {
        LOG(LOG_SEC, LOG_TRACE, "ASSOC - The DA of this DIS-ASSOC request is %pM, ignore.\n", addr1);
        return;
    }
    if (uses_dot1x(pAd, pEntry))
        DOT1X_InternalCmdAction(pAd, pEntry, 0);
    MacTableDeleteEntry(pAd, pEntry->wcid, a);
}

void APMlmeKickOutSta(VSMP_ADAPTER *pAd, const u8 *addr, u8 wcid, u16 reason)
{
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, addr);
    if (!pEntry || pEntry->EntryType != ENTRY_TYPE_STA_CLIENT || wcid >= HcGetMaxStaNum(pAd))
        return;
    if (pEntry->func_tb_idx >= pAd->ApCfg.BssidNum) {
        LOG(LOG_SEC, LOG_ERROR, "%s: Invalid Apidx=%d\n", __func__, pEntry->func_tb_idx);
        return;
    }
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - MLME disassociates %pM; Send DISASSOC request\n", addr);
    disconnect_and_delete_station(pAd, pEntry, FrameKind::Disassoc, reason);
}

void MbssKickOutStas(VSMP_ADAPTER *pAd, u32 bss_idx, u16 reason)
{
    if (!pAd) {
        LOG(LOG_SEC, LOG_ERROR, "%s():Unexpected pAd NULL!\n", __func__);
        return;
    }
    each_station(pAd, [&](const MAC_TABLE_ENTRY &station) {
        if (station.func_tb_idx == bss_idx)
            APMlmeKickOutSta(pAd, station.Addr, station.wcid, reason);
    });
}

void APMlmeKickOutAllSta(VSMP_ADAPTER *pAd, u8 bss_idx, u16 reason)
{
    if (bss_idx >= pAd->ApCfg.BssidNum)
        return;
    const WDEV &wdev = pAd->ApCfg.MBSSID[bss_idx].wdev;
    const le16 body = reason;
    LOG(LOG_SEC, LOG_ERROR, "Send DISASSOC Broadcast frame(%d) with vn%d \n", reason, bss_idx);
    const FramePiece proof = empty_mmie_if_protected(wdev);
    if (proof.length)
        LOG(LOG_SEC, LOG_WARN, "[PMF]: This is a Broadcast Robust management frame, Add 0x4C(76) EID\n");
    FrameHeader header;
    MgtMacHeaderInit(pAd, &header, FrameKind::Disassoc, FALSE, BROADCAST_ADDR, wdev.bssid, wdev.bssid);
    // A station that misses this frame is deauthenticated when it next sends data.
    ignore_failure(build_and_send_mgmt_frame(pAd, 0, {{&header, sizeof header}, {&body, sizeof body}, proof}));
}

void APCls3errAction(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u8 *a = pRxBlk->Addr2;
    if (pRxBlk->wcid < HcGetMaxStaNum(pAd))
        MacTableDeleteEntry(pAd, pRxBlk->wcid, a);
    LOG(LOG_SEC, LOG_TRACE, "ASSOC - Class 3 Error, Send DISASSOC frame to %pM\n", a);
    send_deauth_or_disassoc_frame(pAd, {FrameKind::Disassoc, a, {pRxBlk->Addr1, pRxBlk->Addr1}, REASON_CLASS_3, 0});
}
