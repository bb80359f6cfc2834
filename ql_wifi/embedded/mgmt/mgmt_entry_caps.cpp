#include "ql_wifi/embedded/common/modes/mlme_rates.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"

#include <algorithm>
#include <iterator>

void MacTableSetEntryPhyCfg(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry)
{
    const u8 rate = std::min<u8>(entry->MaxSupportedRate, RATE_IDX_NUM - 1);
    const bool cck = rate < RATE_IDX_6M;
    for (TX_RATE_WORD *setting : {&entry->HTPhyMode, &entry->MaxHTPhyMode, &entry->MinHTPhyMode}) {
        setting->MODE = cck ? MODE_CCK : MODE_OFDM;
        setting->MCS = (cck ? rate : OfdmRateToRxwiMCS[rate]) & 0x3F;
    }
}

// --- capabilities in vendor elements ---------------------------------------------------------------------------------
enum : u32 { CAP_AGGREGATION = 0x1, CAP_PIGGYBACK = 0x2, CAP_RDG = 0x4, CAP_256QAM = 0x8 };
enum : u32 { THIRD_VENDOR_256QAM = 0x01, THIRD_VENDOR_4X4 = 0x10 };

// Work-around for some peers with four antennas at 2.4 GHz: the values of four registers while such a peer is
// connected, and their normal values.
static constexpr struct {
    u32 reg, with_4x4, usual;
} k4x4Registers[] = {
    {0x1527C, 0x70010104, 0x40010104},
    {0x1528C, 0x27200000, 0x22200000},
    {0x15278, 0x31444132, 0x66656665},
    {0x15288, 0x00002700, 0x00000000},
};

void restore_rx_registers_if_no_4x4_peer(VSMP_ADAPTER *pAd)
{
    const auto is_4x4 = [](const MAC_TABLE_ENTRY &entry) {
        return entry.EntryType != ENTRY_TYPE_FREE && !entry.Leaving && entry.Is4x4Peer;
    };
    if (pAd->MacTab.Size && std::any_of(std::begin(pAd->MacTab.Content), std::end(pAd->MacTab.Content), is_4x4))
        return;
    for (const auto &row : k4x4Registers)
        reg_write(pAd, row.reg, row.usual);
}

static const char *find_256qam_cap_text(const VENDOR_CAP &cap)
{
    if (cap.vn_ie_seen && cap.vn_cap & CAP_256QAM)
        return "VESNOR_256QAM_CAP for 2.4G";
    if (cap.vn_ie_seen)
        return nullptr;
    if (cap.qlm_cap & CAP_256QAM)
        return "QUILMERA_256QAM_CAP for 2.4G";
    return cap.ext_vendor_cap & THIRD_VENDOR_256QAM ? "BROADCOM_256QAM_CAP for 2.4G" : nullptr;
}

void MacTableSetEntryVnCap(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const VENDOR_CAP *cap)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const struct {
        u32 cap, flag;
        u8 enabled;
        const char *text;
    } rows[] = {
        {CAP_AGGREGATION, STA_CAP_AGGREGATION, cfg.bAggregationCapable, "VnAggregate= 1"},
        {CAP_PIGGYBACK, STA_CAP_PIGGYBACK, cfg.bPiggyBackCapable, "PiggyBack= 1"},
        {CAP_RDG, STA_CAP_RDG, cfg.HtRdg, "Rdg = 1"},
    };
    LOG(LOG_MGMT, LOG_INFO, "vendor_ie_cap for vn_cap=%08x, qlm_cap=%08x\n", cap->vn_cap, cap->qlm_cap);
    entry->VendorCap = *cap;
    entry->CapFlags &= ~u32(STA_CAP_VENDOR_CHIP | STA_CAP_AGGREGATION | STA_CAP_PIGGYBACK | STA_CAP_RDG);
    if (cap->vn_ie_seen)
        entry->CapFlags |= STA_CAP_VENDOR_CHIP;
    for (const auto &row : rows) {
        if (!cap->vn_ie_seen || !(cap->vn_cap & row.cap) || !row.enabled)
            continue;
        entry->CapFlags |= row.flag;
        LOG(LOG_MGMT, LOG_TRACE, row.text);
    }

    const char *qam256 = find_256qam_cap_text(*cap);
    if (qam256 && cfg.GBand256Qam) {
        entry->Support256QamOn24G = TRUE;
        LOG(LOG_MGMT, LOG_TRACE, qam256);
    }
    if (cap->ext_vendor_cap & THIRD_VENDOR_4X4 && entry->wdev && !is_5g_channel(entry->wdev->channel)) {
        LOG(LOG_MGMT, LOG_TRACE, "BROADCOM 4x4 for 2.4G");
        entry->Is4x4Peer = TRUE;
        for (const auto &row : k4x4Registers)
            reg_write(pAd, row.reg, row.with_4x4);
    }
}
