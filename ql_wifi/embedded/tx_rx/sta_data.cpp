#include "ql_wifi/embedded/tx_rx/sta_data.h"

#include "ql_wifi/embedded/ap/client/apcli_frames.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/common/frames/ethernet.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/time.h"

namespace {

constexpr u32 HEADER_LEN = 24;
constexpr u8 QOS = 0x80, NO_DATA = 0x40;
constexpr u8 BOTH_DS = FC1_TO_DS | FC1_FROM_DS;
constexpr u8 EOSP = 0x10;

// True: the frame is an EAPOL frame from the root access point. The first handshake frame may arrive before the chip
// has the BSS record. The chip then doesn't mark it as a frame of our BSS (MyBss), but it must not be dropped. The
// frame's BSSID is compared with the address in `entry`, because the link's wdev->bssid may not be set yet.
bool is_eapol_from_root_ap(const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    const u8 *header = pRxBlk->pHeader;
    if (pRxBlk->Flags & fRX_HDR_TRANS || (header[1] & BOTH_DS) != FC1_FROM_DS ||
        !same_address(pRxBlk->Addr3, entry->Addr))
        return false;
    u32 body_at = HEADER_LEN + (header[0] & QOS ? 2 : 0) + (pRxBlk->pRxInfo->L2PAD ? 2 : 0);
    if (header[1] & FC1_ORDER && !order_bit_marks_aggregate(entry, pRxBlk))
        body_at += 4;
    FrameView body{{pRxBlk->pData, pRxBlk->DataSize}};
    body = body.from(body_at);
    if (has_snap_header(body.left, SNAP_802_1H) || has_snap_header(body.left, SNAP_BRIDGE_TUNNEL))
        body = body.from(sizeof SNAP_802_1H);
    return body.get_be16(0) == ETHER_EAPOL;
}

void end_uapsd_period_on_eosp(APCLI_ENTRY *link, const RX_BLK *pRxBlk)
{
    const u8 *header = pRxBlk->pHeader;
    if (pRxBlk->Flags & fRX_HDR_TRANS || !(header[0] & QOS) || pRxBlk->DataSize < HEADER_LEN + 2)
        return;
    if (header[HEADER_LEN] & EOSP) {
        link->UapsdSpOpen = FALSE;
        LOG(LOG_RX, LOG_TRACE, "RxDone- Rcv EOSP frame, driver may fall into sleep\n");
    } else if (header[1] & FC1_MORE_DATA && link->UapsdSpOpen) {
        LOG(LOG_RX, LOG_TRACE, "MoreData bit=1, Sending trigger frm again\n");
    }
}

bool is_group_addressed(const RX_BLK *pRxBlk) { return pRxBlk->Addr1[0] & 1; }

void count_frame_and_keep_link_alive(APCLI_ENTRY *link, const RX_BLK *pRxBlk)
{
    VSMP_GetCurrentSystemTime(&link->BeaconRxTime);
    link->counters.ReceivedByteCount += pRxBlk->MPDUtotalByteCnt;
    link->counters.RxCount++;
}

// True: this driver may have sent the frame itself, and the root access point has sent it back. This can happen to a
// group frame. If repeater clients use their hosts' addresses, it can also happen to a unicast frame, because a bridge
// sends frames for unknown hosts to all ports. Our bridge must not get such a frame: it would expect the sender behind
// the client link.
bool may_be_own_echo(const VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    return is_group_addressed(pRxBlk) || repeater_clients_use_host_addresses(pAd);
}

// False: another link receives the group frames of this network. Or this link has sent the frame itself, and the root
// access point has repeated it.
bool may_link_receive_frame(const MAC_TABLE_ENTRY *entry, const APCLI_ENTRY *link, const RX_BLK *pRxBlk)
{
    if (is_group_addressed(pRxBlk) && another_link_forwards_group_frames(&link->wdev))
        return false;
    if (!same_address(pRxBlk->Addr3, link->wdev.if_addr))
        return true;
    LOG(LOG_RX, LOG_TRACE, "%s[%d]SA is from APCLI=%d\n\r", "sta_rx_pkt_allow", __LINE__, entry->func_tb_idx);
    return false;
}

} // namespace

int sta_rx_pkt_allow(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (!pAd) {
        LOG(LOG_RX, LOG_ERROR, "%s(): pAd is null", __func__);
        return 0;
    }
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!entry || !entry->wdev)
        return 0;
    if (!pRxBlk->pRxInfo->MyBss) {
        if (!is_root_ap(entry) || !is_eapol_from_root_ap(entry, pRxBlk)) {
            LOG(LOG_RX, LOG_TRACE, "%s():  Not my bss! pRxInfo->MyBss=%d\n", __func__, 0);
            return 0;
        }
        pRxBlk->pRxInfo->MyBss = 1;
        LOG(LOG_RX, LOG_TRACE, "%s(): Hit EAP!\n", __func__);
    }

    pAd->RxClientLinkCount++;
    APCLI_ENTRY *link = entry->func_tb_idx < MAX_APCLI_NUM ? &pAd->ApCfg.ApCliTab[entry->func_tb_idx] : nullptr;
    if (link && link->UapsdCapable)
        end_uapsd_period_on_eosp(link, pRxBlk);
    if (pRxBlk->pHeader[0] & NO_DATA) {
        LOG(LOG_RX, LOG_TRACE, "%s():  No DATA!\n", __func__);
        return 0;
    }
    if (!is_root_ap(entry))
        return HEADER_LEN;
    // A frame with a cipher error may come from any device, so it changes no counter and no state here. The caller
    // drops the frame unless it is EAPOL.
    if ((pRxBlk->pHeader[1] & BOTH_DS) == FC1_FROM_DS && !pRxBlk->CipherMis) {
        if (!link || !link->wdev.if_dev || !VsmpOSNetDevIsUp(link->wdev.if_dev))
            return 0;
        count_frame_and_keep_link_alive(link, pRxBlk);
        // A frame with a cipher error doesn't get here: any device can send such a frame, and
        // ApCliHandleRxBroadcastFrame() can disconnect a repeater client.
        if (may_be_own_echo(pAd, pRxBlk) && !ApCliHandleRxBroadcastFrame(pAd, pRxBlk, entry))
            return 0;
        if (!may_link_receive_frame(entry, link, pRxBlk))
            return 0;
        link->counters.mcPktsRx += is_group_addressed(pRxBlk) && !is_broadcast(pRxBlk->Addr1);
        note_host_behind_root_ap(pRxBlk->Addr3);
    }
    pRxBlk->Flags |= fRX_AP;
    return HEADER_LEN;
}

bool sta_rx_fwd_hnd(VSMP_ADAPTER *, WDEV *, NDIS_PACKET *) { return true; }
