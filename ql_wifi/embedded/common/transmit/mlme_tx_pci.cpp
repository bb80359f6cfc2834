#include "ql_wifi/embedded/common/transmit/mlme_tx_pci.h"

#include "ql_wifi/embedded/common/interfaces/wdev.h"
#include "ql_wifi/embedded/common/rings/cmm_data_pci.h"
#include "ql_wifi/embedded/common/transmit/air_time.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/pmf.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mac/ql_dmac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/packet.h"

namespace {

constexpr u32 ACK_LEN = 14, FCS_LEN = 4;
constexpr u8 RATE_6M = 4; // the first index above the CCK rates

enum : u8 { TYPE_MGMT = 0, TYPE_CTRL = 1, TYPE_DATA = 2 };
enum : u8 { SUBTYPE_NULL = 4, SUBTYPE_BAR = 8, SUBTYPE_QOS_NULL = 12 };
enum : u8 { // first byte of frame control
    FC_PROBE_REQ = 0x40,
    FC_PROBE_RSP = 0x50,
    FC_NDPA = 0x54,
    FC_BEACON = 0x80,
    FC_BAR = 0x84,
    FC_PS_POLL = 0xA4,
    FC_ACTION = 0xD0,
};
constexpr u8 FC1_ORDER = 0x80;

struct FrameHeader {
    u8 fc0, fc1;
    le16 duration;
    u8 addr1[ADDR_LEN], addr2[ADDR_LEN];
    u8 addr3[ADDR_LEN]; // a BlockAckReq ends before it, with its control field
    le16 sequence;
    u8 type() const { return fc0 >> 2 & 3; }
    u8 subtype() const { return fc0 >> 4; }
    bool to_group() const { return addr1[0] & 1; }
    u8 bar_tid() const { return addr3[1] >> 4; }
    bool is_null() const { return type() == TYPE_DATA && (subtype() == SUBTYPE_NULL || subtype() == SUBTYPE_QOS_NULL); }
};
WIRE_SIZE(FrameHeader, 24);
constexpr u32 HEADER_LEN_CTRL = 16, HEADER_LEN_BAR = 18;

struct PsPoll {
    le16 frame_control, aid;
    u8 bssid[ADDR_LEN], ta[ADDR_LEN];
};
WIRE_SIZE(PsPoll, PS_POLL_LEN);

u32 shortest(const FrameHeader &header)
{
    if (header.type() != TYPE_CTRL)
        return sizeof header;
    return header.fc0 == FC_BAR ? HEADER_LEN_BAR : HEADER_LEN_CTRL;
}

bool over_client_link(const MAC_TABLE_ENTRY *pEntry)
{
    return pEntry->EntryType == ENTRY_TYPE_APCLI_ROOT || pEntry->EntryType == ENTRY_TYPE_REPEATER_CLI;
}

// Toward one root access point there is an entry for the link and one for each client of the repeater, and its address
// may lead to any of them.
MAC_TABLE_ENTRY *entry_on_link(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, u8 client_idx)
{
    if (client_idx != CLI_IDX_NONE && pAd->pRepeaterCliPool) {
        const REPT_CLI_ENTRY &client = pAd->pRepeaterCliPool[client_idx];
        if (client.CliInUse && client.CliValid && client.RootWcid < MAX_LEN_OF_MAC_TABLE)
            return &pAd->MacTab.Content[client.RootWcid];
    }
    if (pEntry->EntryType != ENTRY_TYPE_REPEATER_CLI)
        return pEntry;
    const u8 link = pEntry->wdev && pEntry->wdev->func_idx < MAX_APCLI_NUM ? pEntry->wdev->func_idx : 0;
    const u8 wcid = pAd->ApCfg.ApCliTab[link].RootWcid;
    return wcid < MAX_LEN_OF_MAC_TABLE ? &pAd->MacTab.Content[wcid] : pEntry;
}

bool radar_forbids(const VSMP_ADAPTER *pAd, const WDEV *wdev, const FrameHeader &header)
{
    return is_5g_channel(wdev->channel) && pAd->CommonCfg.IEEE80211H && pAd->Dot11_H.RDMode != RD_NORMAL_MODE &&
           (header.fc0 & 0xF0) != FC_PROBE_REQ;
}

// The station's entry in the chip's table. False: there is none to send with.
bool find_wcid(const WDEV *wdev, const MAC_TABLE_ENTRY *pEntry, const FrameHeader &header, u8 *wcid)
{
    if (pEntry) {
        *wcid = pEntry->wcid;
        return true;
    }
    if (header.fc0 == FC_BAR || header.fc0 == FC_ACTION)
        return false;
    *wcid = wdev->bss_info_argument.BcMcWlanIdx;
    if (*wcid < MAX_LEN_OF_MAC_TABLE)
        return true;
    *wcid = 0;
    return wdev->wdev_type & (WDEV_TYPE_STA | WDEV_TYPE_GC | WDEV_TYPE_APCLI);
}

// Duration, and whether an acknowledgement is asked for.
bool set_duration(VSMP_ADAPTER *pAd, FrameHeader *header, u8 rate, u32 frame_len)
{
    if (header->type() == TYPE_CTRL) {
        if (header->fc0 == FC_NDPA)
            header->duration = VSMPCalcDuration(pAd, rate, frame_len - FCS_LEN);
        return header->fc0 == FC_BAR;
    }
    header->duration = header->to_group() ? 0 : VSMPCalcDuration(pAd, rate, ACK_LEN);
    return !header->to_group() && header->fc0 != FC_PROBE_RSP;
}

void set_sequence(VSMP_ADAPTER *pAd, FrameHeader *header)
{
    header->sequence = u16((header->sequence & 0xF) | pAd->mgmt_seq << 4);
    pAd->mgmt_seq = (pAd->mgmt_seq + 1) & 0xFFF;
}

u8 header_len(const FrameHeader *header, u32 frame_len)
{
    const u8 type = header->type(), subtype = header->subtype();
    if (type == TYPE_MGMT)
        return header->fc1 & FC1_ORDER ? 28 : 24;
    if (type == TYPE_DATA && subtype == SUBTYPE_NULL)
        return 24;
    if (type == TYPE_DATA && subtype == SUBTYPE_QOS_NULL)
        return 26;
    if (type == TYPE_CTRL && subtype == SUBTYPE_BAR)
        return 16;
    LOG(LOG_HIF, LOG_ERROR,
        "%s(): FIXME!!!Unexpected frame(Type=%d, SubType=%d) send to MgmtRing, need to assign the length!",
        "MlmeHardTransmitTxRing", type, subtype);
    hex_dump(type == TYPE_DATA ? "DataFrame" : "Control Frame", header, frame_len);
    return 0;
}

} // namespace

int MlmeHardTransmitTxRing(VSMP_ADAPTER *pAd, u8 que_idx, NDIS_PACKET *pPacket)
{
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    auto *header = reinterpret_cast<FrameHeader *>(pPacket->data + descriptor_len);
    if (pPacket->len < descriptor_len + HEADER_LEN_CTRL || pPacket->len < descriptor_len + shortest(*header))
        return 1;
    const u32 frame_len = pPacket->len - descriptor_len;

    MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, header->addr1);
    const bool on_link = entry && over_client_link(entry);
    if (on_link)
        entry = entry_on_link(pAd, entry, packet_marks(pPacket).apcli_idx);
    WDEV *wdev = entry ? entry->wdev : WdevSearchByAddress(pAd, header->addr2);
    if (!wdev)
        return 1;

    const u8 ring = HcGetTxRingIdx(pAd, wdev);
    if (!tx_ring_free(pAd, ring))
        return 1;
    if (pAd->TxRing[ring].Cell[pAd->TxRing[ring].TxCpuIdx].pNdisPacket) {
        LOG(LOG_HIF, LOG_OFF, "MlmeHardTransmit Error");
        return 1;
    }
    if (radar_forbids(pAd, wdev, *header)) {
        LOG(LOG_HIF, LOG_TRACE, "MlmeHardTransmit --> radar detect not in normal mode !!!");
        return 1;
    }
    u8 wcid;
    if (!find_wcid(wdev, entry, *header, &wcid))
        return 1;

    u8 rate = pAd->MlmeRate;
    if (is_5g_channel(wdev->channel) && rate < RATE_6M) {
        rate = RATE_6M;
        wdev->MgmtTxRate.MODE = MODE_OFDM;
        wdev->MgmtTxRate.MCS = 0;
    }
    const bool ack = set_duration(pAd, header, rate, frame_len);
    if (header->type() != TYPE_CTRL)
        set_sequence(pAd, header);

    MGMT_TX_INFO info;
    os_zero_mem(&info, sizeof info);
    info.wcid = wcid;
    info.ack_req = ack;
    info.bm = header->to_group();
    info.wmm_set = HcGetWmmIdx(pAd, wdev);
    info.q_idx = header->fc0 == FC_BEACON ? HW_QUEUE_BCN_BAND0 : que_idx;
    info.omac_idx = wdev->OmacIdx;
    info.type = header->type();
    info.sub_type = header->subtype();
    info.length = frame_len;
    info.hdr_len = header_len(header, frame_len);
    info.tid = header->fc0 == FC_BAR ? header->bar_tid() : 0;
    info.preamble = 1;
    info.auto_rate = on_link && header->is_null();
    if (header->type() == TYPE_MGMT)
        PMF_PerformTxFrameAction(pAd, &header->fc0, pPacket->len, u8(descriptor_len), &info.prot);
    if (write_tmac_info(pAd, txd_at(pPacket->data), &info, wdev->MgmtTxRate))
        return 1;

    packet_marks(pPacket).wdev_idx = u8(wdev->wdev_idx);
    return VsmpPCIMgmtKickOut(pAd, info.q_idx, pPacket, pPacket->data);
}

void ComposePsPoll(VSMP_ADAPTER *, u8 *frame, u16 aid, const u8 *bssid, const u8 *ta)
{
    auto *poll = reinterpret_cast<PsPoll *>(frame);
    poll->frame_control = FC_PS_POLL;
    poll->aid = aid | 0xC000;
    os_move_mem(poll->bssid, bssid, ADDR_LEN);
    os_move_mem(poll->ta, ta, ADDR_LEN);
}
