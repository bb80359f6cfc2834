#include "ql_wifi/embedded/ap/client/apcli_frames.h"

#include "ql_wifi/embedded/ap/client/ap_apcli_inf.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/ap/client/apcli_loop.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/os/linux/pci.h"
#include "ql_wifi/records/rx_blk.h"

s32 ApCliIfLookUp(VSMP_ADAPTER *pAd, const u8 *own_addr)
{
    for (s32 idx = 0; idx < s32(MAX_APCLI_NUM); idx++)
        if (os_equal_mem(pAd->ApCfg.ApCliTab[idx].wdev.if_addr, own_addr, ADDR_LEN)) {
            LOG(LOG_CLIENT, LOG_TRACE, "%s():ApCliIfIndex=%d\n", __func__, idx);
            return idx;
        }
    return -1;
}

void ApCliMgtMacHeaderInit(VSMP_ADAPTER *pAd, FrameHeader *header, FrameKind kind, u8 to_ds, const u8 *da,
                           const u8 *bssid, u16 link)
{
    MgtMacHeaderInit(pAd, header, kind, to_ds, da, pAd->ApCfg.ApCliTab[link % MAX_APCLI_NUM].wdev.if_addr, bssid);
}

bool ApCliAllowToSendPacket(VSMP_ADAPTER *pAd, WDEV *wdev, NDIS_PACKET *pkt, u8 *wcid)
{
    if (wdev->wdev_type != WDEV_TYPE_APCLI || wdev->func_idx >= MAX_APCLI_NUM)
        return false;
    const APCLI_ENTRY &link = pAd->ApCfg.ApCliTab[wdev->func_idx];
    const MAC_TABLE_ENTRY *root = may_connect(link) ? root_ap_of(pAd, link) : nullptr;
    if (!root || link.RootWcid >= HcGetMaxStaNum(pAd) || root->EntryType != ENTRY_TYPE_APCLI_ROOT)
        return false;
    const bool is_group_addressed = pkt->data[0] & 1;
    if (is_group_addressed && another_link_forwards_group_frames(wdev))
        return false;
    const bool may_have_client = pAd->ApCfg.RepeaterEnable && !was_recently_heard_behind_root_ap(pkt->data + ADDR_LEN);
    const int sender = may_have_client ? ReptTxPktCheckHandler(pAd, wdev, pkt, wcid) : int(REPT_TX_LINK);
    if (sender == REPT_TX_DROP)
        return false;
    if (sender == REPT_TX_LINK)
        *wcid = link.RootWcid;
    packet_control_block(pkt).wdev_idx = u8(wdev->wdev_idx);
    return true;
}

// True: the repeater client has sent within the last 2 s. A group frame with its address is then its own frame,
// repeated by the root access point. Otherwise another device has sent the frame.
static bool has_sent_recently(VSMP_ADAPTER *pAd, const REPT_CLI_ENTRY &client)
{
    constexpr u32 lately_s = 2;
    return client.RootWcid < MAX_LEN_OF_MAC_TABLE && pAd->MacTab.Content[client.RootWcid].Activity <= lately_s;
}

bool repeater_clients_use_host_addresses(const VSMP_ADAPTER *pAd)
{
    return pAd->ApCfg.RepeaterEnable && pAd->ApCfg.MACRepeaterOuiMode == CLIENT_ADDR_OF_HOST;
}

static const WDEV *find_sending_link_of_card(VSMP_ADAPTER *card, const u8 *source)
{
    for (const APCLI_ENTRY &link : card->ApCfg.ApCliTab)
        if (link.DevCreated && os_equal_mem(source, link.wdev.if_addr, ADDR_LEN))
            return &link.wdev;
    const REPT_CLI_ENTRY *client = find_repeater_client(card, FALSE, source);
    return client && has_sent_recently(card, *client) ? client->wdev : nullptr;
}

// Returns the link that has sent with this address, for itself or for a repeater client. Null: no link uses the
// address, or its repeater client has sent nothing for 2 s. If repeater clients of two cards have the address, the
// client of this card counts.
static const WDEV *find_sending_link(VSMP_ADAPTER *pAd, const u8 *source)
{
    const WDEV *sender = find_sending_link_of_card(pAd, source);
    for_each_card([&](VSMP_ADAPTER *card) {
        if (!sender && card != pAd)
            sender = find_sending_link_of_card(card, source);
    });
    return sender;
}

bool detect_own_echo_and_update_links(VSMP_ADAPTER *pAd, const NetDevice *dev, const u8 *source)
{
    const APCLI_ENTRY *link = link_of_device(pAd, dev);
    const WDEV *sender = find_sending_link(pAd, source);
    // The sender may be a host that has moved behind the root access point. Its repeater client must then end.
    // Otherwise, the chip would acknowledge frames for the host, and the host would miss them.
    if (!sender && repeater_clients_use_host_addresses(pAd))
        disconnect_repeater_client(pAd, source, APCLI_DISCONNECT_SUB_REMOVE_STA);
    if (!link || !sender || sender == &link->wdev)
        return sender;
    // Another link, or its repeater client, has this source address. Either the frame is our own, and both links lead
    // to the same network. Or the frame comes from the host whose address the repeater client uses.
    const bool may_be_host = repeater_clients_use_host_addresses(pAd) &&
                             !os_equal_mem(source, sender->if_addr, ADDR_LEN) &&
                             !are_links_to_same_network(&link->wdev, sender);
    if (!may_be_host)
        mark_links_to_same_network(&link->wdev, sender);
    return !may_be_host;
}

bool ApCliHandleRxBroadcastFrame(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk, MAC_TABLE_ENTRY *root)
{
    const u32 idx = root->func_tb_idx;
    return idx < MAX_APCLI_NUM &&
           !detect_own_echo_and_update_links(pAd, pAd->ApCfg.ApCliTab[idx].wdev.if_dev, pRxBlk->Addr3);
}
