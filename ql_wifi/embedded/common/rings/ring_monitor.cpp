#include "ql_wifi/embedded/common/rings/ring_monitor.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/rings/tx_ring.h"
#include "ql_wifi/embedded/common/transmit/fast_path.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/packet.h"

// --- beacons -------------------------------------------------------------------------------------------------

void VS54xx_UpdateBeaconToAsic(VSMP_ADAPTER *pAd, WDEV *wdev, u32 frame_len, u32)
{
    if (pAd->chipCap.hif_type == HIF_QL)
        QlUpdateBeaconToAsic(pAd, wdev, frame_len);
}

void QlUpdateBeaconToAsic(VSMP_ADAPTER *pAd, WDEV *wdev, u32 frame_len)
{
    ASSERT(wdev);
    if (!wdev) {
        LOG(LOG_HIF, LOG_ERROR, "%s(): wdev is NULL!", __func__);
        return;
    }
    NDIS_PACKET *beacon = wdev->bcn_buf.BeaconPkt;
    if (!beacon) {
        LOG(LOG_HIF, LOG_ERROR, "%s(): BeaconPkt is NULL!", __func__);
        return;
    }

    NDIS_PACKET *copy = nullptr;
    if (VSMPAllocateNdisPacket(pAd, &copy, nullptr, 0, beacon->data, frame_len + pAd->chipCap.tx_hw_hdr_len) !=
        STATUS_OK) {
        LOG(LOG_HIF, LOG_ERROR, "%s():Cannot alloc bcn pkt buf!", __func__);
        return;
    }
    packet_control_block(copy).wdev_idx = u8(wdev->wdev_idx);

    BhOff guard;
    if (!count_free_tx_slots(pAd, HcGetTxRingIdx(pAd, wdev))) {
        LOG(LOG_TX, LOG_ERROR, "%s(): FreeNum is not enough", __func__);
        VSMPFreeNdisPacket(pAd, copy);
        return;
    }
    VsmpPCIMgmtKickOut(pAd, HcGetBcnQueueIdx(pAd, wdev), copy, copy->data);
}

void VSMPHandlePreTBTTInterrupt(VSMP_ADAPTER *pAd)
{
    if (pAd->OpMode == OPMODE_AP)
        UpdateBeaconHandler(pAd, nullptr, BCN_REASON_PERIODIC);
    if (pAd->chipCap.hif_type == HIF_QL)
        tasklet_schedule(pAd->OS_Handle->tasklets.tbtt_tasklet);
}

// --- stalls of the DMA engine --------------------------------------------------------------------------------

static constexpr u32 REG_DMA_DEBUG = 0x4244;
static constexpr u32 DMA_DEBUG_STALLED = 1 << 8;
static constexpr u8 STALL_POLLS = 10;

static bool poll_dma_stall(VSMP_ADAPTER *pAd, u8 *seen, u32 busy, u32 view)
{
    if (*seen >= STALL_POLLS) {
        *seen = 0;
        return true;
    }
    if (reg_read(pAd, REG_DMA_GLO_CFG) & busy) {
        reg_write(pAd, REG_DMA_DEBUG, view);
        if (reg_read(pAd, REG_DMA_DEBUG) & DMA_DEBUG_STALLED) {
            (*seen)++;
            return false;
        }
    }
    *seen = 0;
    return false;
}

bool MonitorTxRing(VSMP_ADAPTER *pAd) { return poll_dma_stall(pAd, &pAd->TxDMACheckTimes, 1 << 1, 0x98000000); }
bool MonitorRxRing(VSMP_ADAPTER *pAd) { return poll_dma_stall(pAd, &pAd->RxDMACheckTimes, 1 << 3, 0x28000000); }

// --- printing of descriptors ---------------------------------------------------------------------------------

void dump_txd(VSMP_ADAPTER *, const PCI_DMA_DESC *desc)
{
    const u32 word1 = desc->word1;
    const struct {
        const char *text;
        u32 value;
    } rows[] = {
        {"\tSDPtr0=0x%x", desc->SDPtr0},
        {"\tSDLen0=0x%x", desc_len0(word1)},
        {"\tLastSec0=0x%x", field_get(word1, DESC_LASTSEC0)},
        {"\tSDPtr1=0x%x", desc->SDPtr1},
        {"\tSDLen1=0x%x", desc_len1(word1)},
        {"\tLastSec1=0x%x", field_get(word1, DESC_LASTSEC1)},
        {"\tDMADONE=0x%x", field_get(word1, DESC_DMADONE)},
        {"\tBurst=0x%x", field_get(word1, DESC_BURST)},
    };
    LOG(LOG_HIF, LOG_OFF, "TxD:");
    for (const auto &[text, value] : rows)
        LOG(LOG_HIF, LOG_OFF, text, value);
}

void dump_rxd(VSMP_ADAPTER *, const PCI_DMA_DESC *desc)
{
    const u32 word1 = desc->word1;
    LOG(LOG_HIF, LOG_OFF, "RxD:");
    LOG(LOG_HIF, LOG_OFF, "\tSDPtr0/SDLen0/LastSec0=0x%x/0x%x/0x%x", desc->SDPtr0, desc_len0(word1),
        field_get(word1, DESC_LASTSEC0));
    LOG(LOG_HIF, LOG_OFF, "\tSDPtr1/SDLen1/LastSec1=0x%x/0x%x/0x%x", desc->SDPtr1, desc_len1(word1),
        field_get(word1, DESC_LASTSEC1));
    LOG(LOG_HIF, LOG_OFF, "\tDDONE=0x%x", field_get(word1, DESC_DMADONE));
}
