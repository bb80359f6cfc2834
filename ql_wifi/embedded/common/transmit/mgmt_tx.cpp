#include "ql_wifi/embedded/common/transmit/mgmt_tx.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/frames/frame_header.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/mlme_tx_pci.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"
#include "ql_wifi/records/adapter.h"

namespace {

constexpr u32 DESCRIPTOR_ROOM = 40;
constexpr u32 MIN_MGMT_FRAME_LEN = 16; // length up to the end of Address 2

struct Sender {
    WDEV *wdev; // null: no interface or repeater client has the address
    u8 client_idx;
};

Sender find_sender_by_address(VSMP_ADAPTER *pAd, const u8 *addr)
{
    if (WDEV *wdev = WdevSearchByAddress(pAd, addr))
        return {wdev, CLI_IDX_NONE};
    const REPT_CLI_ENTRY *client = nullptr;
    for (u8 by_station = 0; pAd->ApCfg.RepeaterEnable && !client && by_station < 2; by_station++)
        client = VSMPLookupRepeaterCliEntry(pAd, by_station, addr, TRUE);
    if (client)
        return {client->wdev, client->CliInUse ? client->CliIdx : u8(CLI_IDX_NONE)};
    return {nullptr, CLI_IDX_NONE};
}

bool may_interface_send(VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    return flags_any(&pAd->Flags, fVSMP_ADAPTER_START_UP) && !flags_any(&pAd->Flags, fVSMP_ADAPTER_GONE) &&
           !IsHcRadioCurStatOffByWdev(wdev);
}

void mark_packet_with_sender(NDIS_PACKET *pkt, const Sender &sender)
{
    PacketControlBlock &marks = packet_control_block(pkt);
    marks.wdev_idx = u8(sender.wdev->wdev_idx);
    marks.apcli_idx = sender.client_idx;
    marks.wcid = 0;
}

} // namespace

Status queue_mgmt_frame(VSMP_ADAPTER *pAd, u8 queue, const void *frame, u32 length)
{
    constexpr u8 queue_bits = 0x3F;
    ASSERT_TEXT(length <= MGMT_DMA_BUFFER_SIZE, "Length <= MGMT_DMA_BUFFER_SIZE");
    if (length < MIN_MGMT_FRAME_LEN || length > MGMT_DMA_BUFFER_SIZE)
        return STATUS_FAIL;
    const auto &header = *static_cast<const FrameHeader *>(frame);
    const u8 *own = header.addr2;
    const Sender sender = find_sender_by_address(pAd, own);
    if (!sender.wdev) {
        LOG(LOG_TX, LOG_ERROR, "%s(): can not find registered wdev. %pM\n", "MiniportMMRequest", own);
        return STATUS_FAIL;
    }

    BhOff guard;
    if (!may_interface_send(pAd, sender.wdev))
        return STATUS_FAIL;
    const bool use_data_ring = queue & MM_QUEUE_DATA_RING;
    if (const u8 ring = HcGetTxRingIdx(pAd, sender.wdev); use_data_ring)
        VSMPFreeTXDUponTxDmaDone(pAd, ring, ring);

    static constexpr u8 room[DESCRIPTOR_ROOM] = {};
    const u32 descriptor_len = pAd->chipCap.tx_hw_hdr_len;
    ASSERT_TEXT(sizeof room > descriptor_len, "(sizeof(vsmpHwHdr) > hw_len)");
    NDIS_PACKET *pkt;
    const Status allocated =
        VSMPAllocateNdisPacket(pAd, &pkt, room, descriptor_len, static_cast<const u8 *>(frame), length);
    if (allocated != STATUS_OK) {
        LOG(LOG_TX, LOG_WARN, "MiniportMMRequest (error:: can't allocate NDIS PACKET)\n");
        return allocated;
    }
    mark_packet_with_sender(pkt, sender);
    const Status status = MlmeHardTransmit(pAd, queue & queue_bits, pkt, use_data_ring);
    if (status != STATUS_OK)
        VSMPFreeNdisPacket(pAd, pkt);
    return status;
}

void MiniportMMRequest(VSMP_ADAPTER *pAd, u8 queue, const void *frame, u32 length)
{
    ignore_failure(queue_mgmt_frame(pAd, queue, frame, length));
}

Status MlmeHardTransmit(VSMP_ADAPTER *pAd, u8 que_idx, NDIS_PACKET *pkt, bool use_data_ring)
{
    if (IsStopingPdma(&pAd->SerCurStat) || pkt->len <= pAd->chipCap.tx_hw_hdr_len)
        return STATUS_FAIL;
    return use_data_ring ? MlmeHardTransmitTxRing(pAd, que_idx, pkt) : MlmeHardTransmitMgmtRing(pAd, pkt);
}
