#include "ql_wifi/embedded/common/power/radio_power.h"

#include "ql_wifi/embedded/ap/ap.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/fw_cmd.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/netdev.h"
#include "ql_wifi/os/linux/time.h"

#include <utility>

namespace {

constexpr u8 ALL_BANDS = 2, ALL_RF = RF_CAP_2G | RF_CAP_5G;

// Reads a packet from receive ring 0 and frees it. False: the ring is empty.
bool drop_received_packet(VSMP_ADAPTER *pAd, u32 *pending)
{
    RX_BLK block;
    RX_BLK *pRxBlk = &block;
    os_zero_mem(pRxBlk, sizeof(*pRxBlk));
    u8 reschedule;
    NDIS_PACKET *pkt = GetPacketFromRxRing(pAd, &pRxBlk, &reschedule, pending, 0);
    if (pkt)
        free_received_frame(pAd, pRxBlk, pkt);
    return pkt || *pending;
}

Status set_all_radios_enabled(VSMP_ADAPTER *pAd, u8 on)
{
    const Status status = VSMP_RADIO_ON_OFF_CTRL(pAd, ALL_BANDS, on);
    if (status != STATUS_OK)
        LOG(LOG_HW, LOG_ERROR, "%s(): the firmware did not switch them to %d", __func__, on);
    return status;
}

void take_chip_and_enable_dma(VSMP_ADAPTER *pAd)
{
    // The caller checks bDrvOwn, which is TRUE if the driver owns the chip.
    ignore_failure(DriverOwn(pAd));
    LOG(LOG_HW, LOG_TRACE, "%s(%d)::PDMA\n", "QLMlmeLpExit", __LINE__);
    AsicSetWPDMA(pAd, PDMA_TX_RX, 1);
}

} // namespace

Status QLRadioOn(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    const u8 band = HcGetBandByChannel(pAd, wdev->channel);
    const Status status = send_with_one_retry([=] { return VSMP_RADIO_ON_OFF_CTRL(pAd, band, RADIO_CTRL_ON); });
    if (status == STATUS_OK)
        HcSetRadioCurStatByChannel(pAd, wdev->channel, RADIO_STAT_ON);
    else
        LOG(LOG_HW, LOG_ERROR, "%s: the firmware did not switch the radio of band %d on\n", __func__, band);
    return status;
}

Status QLRadioOff(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    HcSetRadioCurStatByChannel(pAd, wdev->channel, RADIO_STAT_OFF);
    const Status status = VSMP_RADIO_ON_OFF_CTRL(pAd, HcGetBandByChannel(pAd, wdev->channel), RADIO_CTRL_OFF);
    if (status != STATUS_OK) // the radio is still on
        HcSetRadioCurStatByChannel(pAd, wdev->channel, RADIO_STAT_ON);
    return status;
}

void QLMlmeLpEnter(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    pAd->LowPower = TRUE;
    for_each_bss_device<queue_stop>(pAd);
    APStopByRf(pAd, ALL_RF);
    HcSetAllSupportedBandsRadioOff(pAd);
    msleep(1000);
    // If the firmware refuses this command, the chip enters low power nevertheless.
    ignore_failure(set_all_radios_enabled(pAd, RADIO_CTRL_OFF));
    QLHifPolling(pAd, HcGetBandByWdev(wdev));
    AsicSetWPDMA(pAd, PDMA_TX_RX, 0);
    FwOwn(pAd);
    // Disables firmware commands. The firmware would not respond to them, and their senders would hold locks while they
    // wait.
    flags_clear(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD);
}

Status QLMlmeLpExit(VSMP_ADAPTER *pAd)
{
    take_chip_and_enable_dma(pAd);
    os_msec_delay(100);
    LOG(LOG_HW, LOG_TRACE, "%s(%d)::bDrvOwn(%d)\n", __func__, __LINE__, pAd->bDrvOwn);

    if (pAd->chipOps.MCUCtrlInit)
        // Prepares the queues for firmware commands again if they were closed. This can't fail.
        ignore_failure(pAd->chipOps.MCUCtrlInit(pAd));
    if (pAd->bDrvOwn)
        flags_set(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD);
    const Status status = pAd->bDrvOwn ? set_all_radios_enabled(pAd, RADIO_CTRL_ON) : STATUS_FAIL;
    if (status != STATUS_OK)
        return status;
    pAd->LowPower = FALSE;
    HcSetAllSupportedBandsRadioOn(pAd);
    for_each_bss_device<queue_wake>(pAd);
    return STATUS_OK;
}

bool end_low_power_and_start_bsses(VSMP_ADAPTER *pAd)
{
    if (!pAd->LowPower)
        return true;
    if (QLMlmeLpExit(pAd) != STATUS_OK)
        return false;
    APStartUpByRf(pAd, ALL_RF);
    return are_bsses_accepted_by_fw(pAd, ALL_RF);
}

void QLRegainChipOwnership(VSMP_ADAPTER *pAd)
{
    const bool slept = std::exchange(pAd->LowPower, FALSE);
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_NIC_NOT_EXIST))
        return;
    if (!pAd->bDrvOwn)
        take_chip_and_enable_dma(pAd);
    if (slept)
        flags_set(&pAd->Flags, fVSMP_ADAPTER_MCU_SEND_IN_BAND_CMD);
}

void handle_close_in_low_power(VSMP_ADAPTER *pAd, NetDevice *closes)
{
    if (!pAd->LowPower)
        return;
    if (pAd->VirtualIfCnt <= 1) // the last open device closes, and the card with it
        return QLRegainChipOwnership(pAd);
    // if the card is still in low power after this call, the next open or close of a device tries again
    end_low_power_and_start_bsses(pAd);
    queue_stop(closes);
}

void QLHifPolling(VSMP_ADAPTER *pAd, u8 band)
{
    constexpr u32 empty_polls = 10, queries = 10;
    constexpr u8 query_state = 1;
    u32 pending = 0;
    for (u32 empty = 0; empty < empty_polls;) {
        if (drop_received_packet(pAd, &pending))
            msleep(10);
        else
            empty++;
    }

    for (u32 query = 1; query <= queries; query++) {
        le32 reply[2] = {0, 0};
        // Without a response, reply[1] stays 0, and the loop ends.
        ignore_failure(AsicExtWifiHifCtrl(pAd, band, query_state, reply));
        if (reply[1] == 0)
            return;
        while (drop_received_packet(pAd, &pending)) {}
        if (query == 2)
            log_failed_assertion(__FILE__, 278, "FALSE");
    }
}
