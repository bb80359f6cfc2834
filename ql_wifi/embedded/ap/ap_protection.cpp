#include "ql_wifi/embedded/ap/ap_protection.h"

#include "ql_wifi/embedded/common/beacon/bcn.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/hw_requests/request_thread.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/time.h"

static bool was_seen_recently(u32 tick, u32 now) // tick 0: never seen
{
    constexpr u32 lately = 5 * OS_HZ, ahead = OS_HZ; // "now" may be up to 1 s older than "tick"
    return tick != 0 && now - tick + ahead < lately + ahead;
}

// --- 802.11b beside 802.11g: the ERP element and the capability field -----------------------------------------------
enum : u8 { ERP_NON_ERP_PRESENT = 0x01, ERP_USE_PROTECTION = 0x02, ERP_BARKER_PREAMBLE = 0x04 };
enum : u8 { BG_PROTECTION_AUTO = 0, BG_PROTECTION_ON = 1 };

struct LEGACY_STATIONS {
    bool non_erp, long_slot, long_preamble;
};

// Returns which limits the associated stations on 2.4 GHz have: no OFDM rates, only the long slot time, or only the
// long preamble. The stations of all BSSs count, since they share the medium.
static LEGACY_STATIONS summarize_legacy_stations(VSMP_ADAPTER *pAd)
{
    constexpr u8 first_ofdm_rate = 4;
    LEGACY_STATIONS found{};
    each_station(pAd, [&found](const MAC_TABLE_ENTRY &station) {
        if (station.Sst != SST_ASSOC || !station.wdev || is_5g_channel(station.wdev->channel))
            return;
        found.non_erp |= station.MaxSupportedRate < first_ofdm_rate;
        found.long_slot |= !(station.CapabilityInfo & CAP_SHORT_SLOT);
        found.long_preamble |= !(station.CapabilityInfo & CAP_SHORT_PREAMBLE);
    });
    return found;
}

static u8 build_erp_info(const VSMP_ADAPTER *pAd, const LEGACY_STATIONS &slow)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    u8 erp = slow.non_erp ? ERP_NON_ERP_PRESENT : 0;
    const bool needed =
        slow.non_erp || was_seen_recently(pAd->ApCfg.LegacyBssSeenTime, VSMP_GetCurrentSystemTick(nullptr));
    if (cfg.UseBGProtection == BG_PROTECTION_ON || (cfg.UseBGProtection == BG_PROTECTION_AUTO && needed))
        erp |= ERP_USE_PROTECTION;
    if (!cfg.TxPreamble || slow.long_preamble)
        erp |= ERP_BARKER_PREAMBLE;
    return erp;
}

static void set_erp_protection_flag(VSMP_ADAPTER *pAd, u8 erp)
{
    const bool wanted = erp & ERP_USE_PROTECTION;
    const bool in_use = flags_any(&pAd->OpStatusFlags, OP_STATUS_BG_PROTECTION);
    LOG(LOG_SEC, LOG_INFO, "-- bUseBGProtection: %s, BG_PROTECT_INUSED: %s, ERP IE Content: 0x%x\n",
        wanted ? "Yes" : "No", in_use ? "Yes" : "No", erp);
    (wanted ? flags_set : flags_clear)(&pAd->OpStatusFlags, OP_STATUS_BG_PROTECTION);
}

// Sends new beacons of the 2.4 GHz BSSs to the firmware, which repeats the last beacon that it got for each BSS.
static void renew_beacons_of_2g(VSMP_ADAPTER *pAd)
{
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->wdev_type == WDEV_TYPE_AP && !is_5g_channel(wdev->channel))
            UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

static u16 updated_capability_info(u16 old, bool short_slot, bool short_preamble, bool uses_spectrum_management)
{
    const u16 kept = u16(old & ~(CAP_SHORT_SLOT | CAP_SHORT_PREAMBLE | CAP_SPECTRUM_MGMT));
    return u16(kept | (short_slot ? CAP_SHORT_SLOT : 0) | (short_preamble ? CAP_SHORT_PREAMBLE : 0) |
               (uses_spectrum_management ? CAP_SPECTRUM_MGMT : 0));
}

void ApUpdateCapabilityAndErpIe(VSMP_ADAPTER *pAd, MBSS_ENTRY *mbss)
{
    WDEV *wdev = &mbss->wdev;
    if (wdev->PhyMode == WMODE_B)
        return;
    const bool is_2g = !is_5g_channel(wdev->channel);
    u8 &slot_in_use = pAd->CommonCfg.bUseShortSlotTime[HcGetBandByWdev(wdev)];
    u8 short_slot = TRUE; // 5 GHz always uses the short slot time
    bool erp_changed = false;
    if (is_2g) {
        const LEGACY_STATIONS slow = summarize_legacy_stations(pAd);
        const u8 erp = build_erp_info(pAd, slow);
        set_erp_protection_flag(pAd, erp);
        erp_changed = erp != pAd->ApCfg.ErpIeContent;
        pAd->ApCfg.ErpIeContent = erp;
        // Once the short slot time is off, only a new setting switches it on again.
        short_slot = slot_in_use && !slow.non_erp && !slow.long_slot;
    }

    const u16 old = mbss->CapabilityInfo;
    mbss->CapabilityInfo = updated_capability_info(old, is_2g && short_slot, pAd->CommonCfg.TxPreamble,
                                                   !is_2g && pAd->CommonCfg.IEEE80211H);
    slot_in_use = short_slot;
    if (short_slot != uses_short_slot_time(pAd, wdev->channel))
        HW_SET_SLOTTIME(pAd, short_slot, wdev->channel, nullptr);
    if (erp_changed)
        renew_beacons_of_2g(pAd);
    else if (mbss->CapabilityInfo != old)
        UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

// --- HT protection: non-HT and 20 MHz devices beside HT -------------------------------------------------------------
enum : u8 { HT_MODE_PURE = 0, HT_MODE_NON_MEMBER = 1, HT_MODE_20M = 2, HT_MODE_MIXED = 3 };

struct HT_PROTECTION {
    u8 mode;   // HT_MODE_*, for the HT Operation element
    u32 asked; // PROTECT_*
    bool neighbours;
};

static HT_PROTECTION required_ht_protection(const VSMP_ADAPTER *pAd, const WDEV *wdev)
{
    const u32 now = pAd->Mlme.Now32;
    const u8 band = HcGetBandByWdev(wdev);
    HT_PROTECTION need{};
    if (now != 0 && was_seen_recently(pAd->ApCfg.NonHtBssSeenTime[band], now))
        need = {HT_MODE_NON_MEMBER, PROTECT_NON_MEMBER, true};
    else if (pAd->MacTab.fAnyStation20Only[band] && wlan_config_get_ht_bw(wdev) == HT_BW_40M)
        need = {HT_MODE_20M, PROTECT_HT20, false};
    if (pAd->MacTab.fAnyStationIsLegacy[band]) {
        need.mode = HT_MODE_MIXED;
        need.asked = PROTECT_NON_HT_MIX;
    }
    return need;
}

static void announce_ht_protection(VSMP_ADAPTER *pAd, WDEV *wdev, u8 mode, bool has_non_gf)
{
    HT_OPERATION *op = wlan_operate_get_addht(wdev);
    if (!op)
        return;
    const u16 info = u16((op->Info2 & ~(HT_OP_PROTECTION | HT_OP_NON_GF)) | mode | (has_non_gf ? HT_OP_NON_GF : 0));
    if (info == op->Info2)
        return;
    op->Info2 = info;
    UpdateBeaconHandler(pAd, wdev, BCN_REASON_IE_CHANGE);
}

void APUpdateOperationMode(VSMP_ADAPTER *pAd, WDEV *wdev)
{
    if (!wdev)
        return;
    HT_PROTECTION need = required_ht_protection(pAd, wdev);
    const bool has_non_gf = pAd->MacTab.fAnyStationNonGF[HcGetBandByWdev(wdev)];
    LOG(LOG_SEC, LOG_INFO, " --%s:\n OperationMode: %d, bDisableBGProtect: %d, bNonGFExist: %d\n", __func__, need.mode,
        need.mode >= HT_MODE_20M, has_non_gf);
    announce_ht_protection(pAd, wdev, need.mode, has_non_gf);

    if (need.neighbours || has_non_gf)
        need.asked |= PROTECT_GF;
    if (nonerp_protection(wdev))
        need.asked |= PROTECT_ERP;
    if (is_early_revision(pAd) && pAd->CommonCfg.dbdc_mode && need.mode == HT_MODE_PURE)
        need.asked |= PROTECT_HT20;
    if (pAd->chipCap.hif_type != HIF_QL || need.asked == wdev->asked.ProtectModes)
        return;
    wdev->asked.ProtectModes = need.asked;
    AsicUpdateProtect(pAd);
}
