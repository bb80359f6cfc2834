#include "ql_wifi/embedded/security/wpa/wpa_frame.h"

#include "ql_wifi/embedded/ap/stations/ap_counter_measure.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/crypto/crypt_wep_tkip.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/timer.h"
#include "ql_wifi/records/adapter.h"

// Reads the Ethernet type, and returns the data after it. If the frame is too short, the returned view is empty.
static FrameView read_ether_type_and_payload(FrameView data, u8 header_802_3, u16 *type)
{
    constexpr u32 shortest = 12, shortest_802_3 = 18, snap_len = sizeof SNAP_802_1H;
    if (!data.has(header_802_3 ? shortest_802_3 : shortest))
        return {};
    u32 type_at = 0;
    if (header_802_3 == 1)
        type_at = 2 * ADDR_LEN;
    else if (has_snap_header(data.left, SNAP_802_1H) || has_snap_header(data.left, SNAP_BRIDGE_TUNNEL))
        type_at = snap_len;
    *type = data.get_be16(type_at);
    return data.from(type_at + 2);
}

static void cancel_eapol_start_timer(MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_PMF, LOG_TRACE, "Receive EAPOL-Start frame, TYPE = 1 \n");
    if (!entry->EnqueueEapolStartTimerRunning)
        return;
    LOG(LOG_PMF, LOG_TRACE, "Cancel the EnqueueEapolStartTimerRunning \n");
    VSMPCancelTimer(&entry->SecConfig.Start4WayTimer, nullptr);
    entry->EnqueueEapolStartTimerRunning = 0;
}

bool VSMPCheckWPAframe(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry, const u8 *data, u32 len, u8 wdev_idx, u8 header_802_3)
{
    enum : u8 { EAP_PACKET, START, LOGOFF, KEY, ASF_ALERT, TYPES };
    ASSERT_TEXT(wdev_idx <= WDEV_NUM_MAX, "wdev_idx <= WDEV_NUM_MAX");
    u16 type = 0;
    const FrameView eapol = read_ether_type_and_payload({{data, len}}, header_802_3, &type);
    if (wdev_idx >= WDEV_NUM_MAX || type != ETHER_EAPOL || !eapol.has(2) || eapol.byte(1) >= TYPES)
        return false;

    const u16 body_len = eapol.get_be16(2);
    switch (eapol.byte(1)) {
    case EAP_PACKET:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAP-Packet frame, TYPE = 0, Length = %ld\n", body_len);
        break;
    case START:
        cancel_eapol_start_timer(entry);
        break;
    case LOGOFF:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOLLogoff frame, TYPE = 2 \n");
        break;
    case KEY:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOL-Key frame, TYPE = 3, Length = %ld\n", body_len);
        break;
    case ASF_ALERT:
        LOG(LOG_PMF, LOG_TRACE, "Receive EAPOLASFAlert frame, TYPE = 4 \n");
        break;
    }
    return true;
}

// --- TKIP MIC of defragmented frames --------------------------------------------------------------------------------
static bool has_valid_tkip_mic(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk, const u8 *to, const u8 *from, const u8 *key)
{
    const u8 *data = pRxBlk->pData;
    const u32 len = pRxBlk->DataSize;
    if (!(pRxBlk->Flags & fRX_HDR_TRANS))
        return VSMPTkipCompareMICValue(pAd, data, to, from, key, pRxBlk->UserPriority, len);
    if (len < ETH_HEADER_LEN)
        return false;
    // The MIC covers the LLC/SNAP header. The chip has removed this header from frames with an Ethernet type, so it is
    // added to the calculation here.
    constexpr u32 type_at = 2 * ADDR_LEN;
    MIC_ENGINE engine;
    VSMPInitMICEngine(&engine, to, from, pRxBlk->UserPriority, key);
    const bool typed = FrameView{{data, len}}.get_be16(type_at) > ETHER_LENGTH_MAX;
    if (typed)
        VSMPTkipAppend(&engine, SNAP_802_1H, sizeof SNAP_802_1H);
    const u32 begin = typed ? type_at : ETH_HEADER_LEN;
    VSMPTkipAppend(&engine, data + begin, len - begin);
    VSMPTkipGetMIC(&engine);
    return os_equal_mem(engine.MIC, data + len, TKIP_MIC_LEN);
}

bool vsmp_chk_tkip_mic(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, RX_BLK *pRxBlk)
{
    constexpr u32 from_authenticator = 16, from_supplicant = 24;
    const u8 flags = pRxBlk->pHeader[1];
    const u8 *to = flags & FC1_TO_DS ? pRxBlk->Addr3 : pRxBlk->Addr1;
    const u8 *from = !(flags & FC1_FROM_DS) ? pRxBlk->Addr2 : flags & FC1_TO_DS ? pRxBlk->Addr4 : pRxBlk->Addr3;
    if (has_valid_tkip_mic(pAd, pRxBlk, to, from,
                           entry->SecConfig.InstalledTK + (is_root_ap(entry) ? from_authenticator : from_supplicant)))
        return true;
    LOG(LOG_PMF, LOG_ERROR, "Rx MIC Value error 2\n");
    if (pRxBlk->Flags & fRX_STA)
        HandleCounterMeasure(pAd, entry);
    VSMPFreeNdisPacket(pAd, pRxBlk->pRxPacket);
    return false;
}

// --- deauthentication ------------------------------------------------------------------------------------------------
void MlmeDeAuthAction(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u16 reason, u8 data_frame_first)
{
    struct {
        FrameHeader header;
        le16 reason;
        u8 protection[16];
    } frame;
    WIRE_SIZE(decltype(frame), 42);
    if (!entry)
        return;
    u8 a[ADDR_LEN]; // a copy, because MacTableDeleteEntry() clears the address in the entry
    os_move_mem(a, entry->Addr, ADDR_LEN);
    LOG(LOG_PMF, LOG_TRACE, "Send DEAUTH frame with ReasonCode(%d) to %pM \n", reason, a);
    if (const FrameSender own = find_own_addresses_for_peer(pAd, entry); own.addr) {
        os_zero_mem(&frame, sizeof frame);
        MgtMacHeaderInit(pAd, &frame.header, FrameKind::Deauth, 0, a, own.addr, own.bssid);
        frame.reason = reason;
        u32 len = sizeof frame - sizeof frame.protection;
        if (is_pmf_active(pAd, entry)) {
            frame.header.fc1 |= FC1_PROTECTED;
            len = sizeof frame;
        }
        MiniportMMRequest(pAd, data_frame_first ? MM_QUEUE_DATA_RING : u8(0), &frame, len);
    }
    MacTableDeleteEntry(pAd, entry->wcid, a);
}
