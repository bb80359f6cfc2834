// Checks the errors that the chip reports for a received frame, for example FCS, ICV and TKIP MIC errors. Frames with
// errors are dropped here. Only data from a device that is not associated continues to the data path, which answers
// with a deauthentication. If a station's frames get lost, the log lines of this file give the reason.
#include "ql_wifi/embedded/ap/ap_data.h"
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/rings/rx_ring.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/embedded/tx_rx/rx_frame.h"
#include "ql_wifi/hw_ctrl/resources/wdev_list.h"
#include "ql_wifi/mac/rxd_print.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/ate.h"

namespace {

u32 get_rxd_field(const RX_BLK *pRxBlk, HwField field) { return field_get(pRxBlk->rmac_info->word, field); }

bool is_sent_by(const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    return os_equal_mem(entry->Addr, pRxBlk->Addr2, ADDR_LEN);
}

// --- ICV errors, also those caused by an HT control field ---------------------------------------------------------
bool needs_aad_om_detection(const MAC_TABLE_ENTRY *entry)
{
    return entry && is_peer_type(entry->EntryType) && !entry->HTC_AAD_OM_CountDown && !entry->HTC_AAD_OM_Freeze;
}

// False: the station table entry belongs to another interface than the one that received the frame. A client link and
// its repeater clients have separate entries for the root access point, all with the same address.
bool is_entry_of_receiving_interface(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    if (!pAd->ApCfg.RepeaterEnable)
        return true;
    if (entry->EntryType == ENTRY_TYPE_REPEATER_CLI) {
        const REPT_CLI_ENTRY *client = VSMPLookupRepeaterCliEntry(pAd, FALSE, pRxBlk->Addr1, TRUE);
        return client && client->bValid && client->RootWcid == pRxBlk->wcid;
    }
    return entry->EntryType != ENTRY_TYPE_APCLI_ROOT ||
           (entry->func_tb_idx < MAX_APCLI_NUM &&
            os_equal_mem(pAd->ApCfg.ApCliTab[entry->func_tb_idx].wdev.if_addr, pRxBlk->Addr1, ADDR_LEN));
}

bool may_be_wcid_of_sender(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, const RX_BLK *pRxBlk)
{
    if (!entry)
        return false;
    if (!pAd->MacTab.MGroupNum && !pAd->ApCfg.ReptCliCount)
        return true;
    return is_sent_by(entry, pRxBlk) && is_entry_of_receiving_interface(pAd, entry, pRxBlk);
}

void log_icv_error(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    if (!log_wanted(LOG_RX, LOG_WARN))
        return;
    const u8 *to = pRxBlk->Addr1, *from = pRxBlk->Addr2;
    LOG_PIECE(LOG_RX, LOG_WARN, "ICV Error");
    LOG_PIECE(LOG_RX, LOG_WARN, ", Addr1 = %pM", to);
    LOG(LOG_RX, LOG_WARN, ", Addr2 = %pM", from);
    dump_rmac_info_for_ICVERR(pAd, pRxBlk->rmac_info);
    if (log_wanted(LOG_RX, LOG_TRACE))
        dump_rxblk(pAd, pRxBlk);
}

constexpr u8 AAD_OM_HOLD_OFF = 3; // seconds

// In frames with an HT control field, the MIC covers one of two sets of header fields (AAD), depending on the station.
// After more than HTC_ICV_Err_TH ICV errors in such frames, selects the other set. This may be wrong, because another
// device can cause errors with the station's address. So further errors change the selection again, until such a frame
// is decrypted.
void toggle_aad_om_after_icv_errors(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 wcid)
{
    if (!needs_aad_om_detection(entry) || entry->HTC_ICVErrCnt++ <= pAd->CommonCfg.HTC_ICV_Err_TH)
        return;
    entry->HTC_AAD_OM_CountDown = AAD_OM_HOLD_OFF;
    entry->HTC_ICVErrCnt = 0;
    entry->HTC_AAD_OM_Force = !entry->HTC_AAD_OM_Force;
    LOG(LOG_RX, LOG_ERROR, "@AAD_OM Trigger ! wcid=%u\n", wcid);
    // If this request fails, the driver toggles HTC_AAD_OM_Force again after further ICV errors.
    ignore_failure(HW_SET_ASIC_WCID_AAD_OM(pAd, wcid, entry->HTC_AAD_OM_Force));
}

// After an ICV error, tells the chip again which header fields the MIC of the station's frames covers (AAD), at most
// once in AAD_OM_HOLD_OFF seconds. Any device can cause ICV errors by frames with the station's address, and the
// command queue has no limit.
void resend_aad_om_request(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, u8 wcid)
{
    if (entry->HTC_AAD_OM_CountDown)
        return;
    entry->HTC_AAD_OM_CountDown = AAD_OM_HOLD_OFF;
    ignore_failure(HW_SET_ASIC_WCID_AAD_OM(pAd, wcid, TRUE)); // after a later ICV error, the command is sent again
}

void handle_icv_error(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    constexpr u8 last_2g = 14;
    const u8 wcid = pRxBlk->wcid, band = get_rxd_field(pRxBlk, rxd::ChFrequency) > last_2g;
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!may_be_wcid_of_sender(pAd, entry, pRxBlk)) {
        pAd->RxHWLookupWcidMismatchCount[band]++;
        if (log_wanted(LOG_RX, LOG_TRACE))
            log_icv_error(pAd, pRxBlk);
        return;
    }
    pAd->RxIcvErrorCount[band]++;
    if (!get_rxd_field(pRxBlk, rxd::HTC)) {
        log_icv_error(pAd, pRxBlk);
        return;
    }
    toggle_aad_om_after_icv_errors(pAd, entry, wcid);
    if (!entry->HTC_AAD_OM_Freeze) {
        LOG(LOG_RX, LOG_WARN, "AAD_OM detection in progress!\n");
    } else if (entry->HTC_AAD_OM_Force) {
        resend_aad_om_request(pAd, entry, wcid);
        LOG(LOG_RX, LOG_WARN, "@ICV Error, HTC_AAD_OM_Force already 1, wcid=%u", wcid);
    } else {
        log_icv_error(pAd, pRxBlk);
    }
}

// --- checks; false: the frame must be dropped -----------------------------------------------------------------
bool handle_cipher_errors(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    const u32 wlan_index = get_rxd_field(pRxBlk, rxd::WlanIndex);
    if (get_rxd_field(pRxBlk, rxd::IcvErr)) {
        handle_icv_error(pAd, pRxBlk);
        return false;
    }
    if (get_rxd_field(pRxBlk, rxd::CipherLenMis)) {
        LOG(LOG_RX, LOG_WARN, "CM Length Error, WlanIndex = %d\n", wlan_index);
        return false;
    }
    if (get_rxd_field(pRxBlk, rxd::DeAmsduFail)) {
        LOG(LOG_RX, LOG_WARN, "Deammsdu Fail, WlanIndex = %d\n", wlan_index);
        return false;
    }
    if (get_rxd_field(pRxBlk, rxd::TkipMicErr)) {
        const MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
        if (pAd->MacTab.MGroupNum && entry && !is_sent_by(entry, pRxBlk))
            pRxBlk->Flags |= fRX_MIC_ERR_ADDR_MISMATCH;
        else
            LOG(LOG_RX, LOG_WARN, "TKIP MIC Error, WlanIndex = %d\n", wlan_index);
    }
    return true;
}

void end_aad_om_detection_if_decrypted(const RX_BLK *pRxBlk)
{
    MAC_TABLE_ENTRY *entry = pRxBlk->pEntry;
    if (!get_rxd_field(pRxBlk, rxd::SecMode) || get_rxd_field(pRxBlk, rxd::CipherMis) || !needs_aad_om_detection(entry))
        return;
    entry->HTC_ICVErrCnt = 0;
    entry->HTC_AAD_OM_Freeze = TRUE;
}

// True: the frame is data from a device that is not associated, for example a station that missed its deauthentication.
// The chip can't decrypt the frame. The frame still continues to the data path, which sends a deauthentication and
// drops the frame.
bool is_data_from_unassociated(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk)
{
    constexpr u8 type = 0x0C, data = 0x08;
    const bool is_unicast_data = pRxBlk->pRxInfo->U2M && (pRxBlk->pHeader[0] & type) == data;
    return is_unicast_data && pRxBlk->wcid == WCID_NONE && sender_has_no_entry_on_bss(pAd, pRxBlk);
}

} // namespace

bool vsmp_chk_rx_err(VSMP_ADAPTER *pAd, RX_BLK *pRxBlk)
{
    if (!pRxBlk || !pRxBlk->pRxInfo) {
        LOG(LOG_RX, LOG_ERROR, pRxBlk ? "%s(): pRxBlk->pRxInfo is NULL\n" : "%s(): pRxBlk is NULL\n", __func__);
        return false;
    }
    constexpr u32 troubles = rxd::IcvErr.mask | rxd::CipherLenMis.mask | rxd::DeAmsduFail.mask | rxd::TkipMicErr.mask;
    const RX_INFO info = *pRxBlk->pRxInfo;
    const u32 word = pRxBlk->rmac_info->word[rxd::IcvErr.word];
    if (word & troubles && !is_data_from_unassociated(pAd, pRxBlk) && !handle_cipher_errors(pAd, pRxBlk))
        return false;
    // CipherMis: the frame is encrypted, but the chip has no key for the sender. Or the chip has a key, but the frame
    // is not encrypted.
    pRxBlk->CipherMis = (word & rxd::CipherMis.mask) != 0;
    if (info.HTC && !(word & troubles))
        end_aad_om_detection_if_decrypted(pRxBlk);

    if (info.Crc)
        return false;
    // A unicast frame with a cipher error from a device that is not associated is accepted here: the data path answers
    // the frame with a deauthentication, and drops it.
    if (!info.CipherErr || (info.U2M && pRxBlk->wcid == WCID_NONE))
        return true;
    APRxErrorHandle(pAd, pRxBlk);
    count_rx_drop(pAd, pRxBlk, true);
    LOG(LOG_RX, LOG_INFO, "%s(): pRxInfo:Crc=%d, CipherErr=%d, U2M=%d, Wcid=%d\n", __func__, info.Crc, info.CipherErr,
        info.U2M, pRxBlk->wcid);
    return false;
}

// Counts a dropped unicast frame for the BSS that received it. The descriptor contains the own-MAC index of the BSS,
// not its index in MBSSID.
void count_rx_drop(VSMP_ADAPTER *pAd, const RX_BLK *pRxBlk, bool error)
{
    constexpr u8 from_ds = 0x02;
    if (pRxBlk->pHeader[1] & from_ds || !pRxBlk->pRxInfo->U2M)
        return;
    const WDEV *wdev = WdevSearchByOmacIdx(pAd, pRxBlk->bss_idx);
    MBSS_ENTRY *bss = wdev ? bss_of(wdev) : nullptr;
    if (!bss)
        return;
    bss->counters.RxErrorCount += error;
    bss->cast.RxDropped++;
}
