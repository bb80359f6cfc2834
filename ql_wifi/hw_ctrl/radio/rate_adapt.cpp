#include "ql_wifi/hw_ctrl/radio/rate_adapt.h"

#include "ql_wifi/embedded/ap/client/apcli_conn.h"
#include "ql_wifi/embedded/common/interfaces/wifi_sys.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/ate.h"

#include <algorithm>

namespace {

constexpr u32 LOG_RA = 0x40;

enum : u8 { RATES_CCK = 0x1, RATES_OFDM = 0x2, RATES_HT = 0x4, RATES_VHT = 0x8 }; // bits of SupportRateMode
constexpr u32 LEGACY_RATE_MAX = 12;

constexpr u8 QAM256_PEER = 1, QAM256_WANTED = 2;

RA_PHY_CFG rate_word_to_phy_cfg(TX_RATE_WORD rate)
{
    const bool vht = rate.MODE == MODE_VHT;
    return {.Mode = u8(rate.MODE),
            .STBC = u8(rate.STBC),
            .ShortGI = u8(rate.ShortGI),
            .BW = u8(rate.BW),
            .ldpc = u8(rate.ldpc),
            .MCS = u8(vht ? rate.MCS & 0xF : rate.MCS),
            .VhtNss = u8(vht ? (rate.MCS >> 4) + 1 : 0)};
}

TX_RATE_WORD phy_cfg_to_rate_word(const RA_PHY_CFG &phy)
{
    const bool vht = phy.Mode == MODE_VHT && phy.VhtNss;
    return {.MCS = u16(vht ? (phy.MCS & 0xF) | (phy.VhtNss - 1) << 4 : phy.MCS),
            .ldpc = phy.ldpc,
            .BW = phy.BW,
            .ShortGI = phy.ShortGI,
            .STBC = phy.STBC,
            .MODE = phy.Mode};
}

// --- channel widths ----------------------------------------------------------------------------------------------
// Returns the entry with the channel width and the streams that the peer has announced. The peer of a repeater client
// is the root access point, whose announcements are stored in the client link's entry for it.
const MAC_TABLE_ENTRY &operating_mode_source(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    if (entry->EntryType != ENTRY_TYPE_REPEATER_CLI)
        return *entry;
    const MAC_TABLE_ENTRY *root = root_ap_of(pAd, pAd->ApCfg.ApCliTab[entry->wdev->func_idx % MAX_APCLI_NUM]);
    return root ? *root : *entry;
}

u8 max_tx_width_to_peer(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    const MAC_TABLE_ENTRY &announcer = operating_mode_source(pAd, entry);
    u8 width = std::min<u8>(entry->MaxHTPhyMode.BW, wlan_operate_get_bw(entry->wdev));
    if (announcer.MaxRxWidth)
        width = std::min<u8>(width, announcer.MaxRxWidth - 1);
    if (announcer.OpModeNotifyValid)
        width = std::min(width, announcer.OpModeChannelWidth);
    return entry->FixedRate.Type ? std::min(width, entry->FixedRate.Bw) : width;
}

u8 rx_nss_field_of_peer(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry) // returns the number of streams - 1
{
    constexpr u8 all = 3;
    const MAC_TABLE_ENTRY &announcer = operating_mode_source(pAd, entry);
    return announcer.OpModeNotifyValid ? announcer.OpModeRxNss : all;
}

RA_PARAM fixed_rate_for_width(RA_PARAM rate, u8 width)
{
    constexpr u8 needs_40 = 32, highest_at_20 = 8; // VHT at 20 MHz has MCS 9 only with three streams
    rate.Bw = width;
    if (width == BW_20 && rate.Mode == MODE_VHT && rate.VhtNss != 3)
        rate.Mcs = std::min(rate.Mcs, highest_at_20);
    if (width == BW_20 && rate.Mode != MODE_VHT && rate.Mcs == needs_40)
        rate.Mcs = 0;
    return rate;
}

// --- rates -------------------------------------------------------------------------------------------------------
// Adds a CCK or OFDM rate to those that the station supports. rate: units of 500 kbit/s.
void add_legacy_rate(MAC_TABLE_ENTRY *entry, u8 rate)
{
    constexpr u8 cck[] = {2, 4, 11, 22}, ofdm[] = {12, 18, 24, 36, 48, 72, 96, 108};
    for (u32 i = 0; i < std::size(cck); i++) {
        if (rate == cck[i]) {
            entry->SupportCCKMCS |= 1 << i;
            entry->SupportRateMode |= RATES_CCK;
        }
    }
    for (u32 i = 0; i < std::size(ofdm); i++) {
        if (rate == ofdm[i]) {
            entry->SupportOFDMMCS |= 1 << i;
            entry->SupportRateMode |= RATES_OFDM;
        }
    }
}

void add_legacy_rates(MAC_TABLE_ENTRY *entry, const PEER_RATES *peer)
{
    std::span<const u8> supported{peer->SupRate, peer->SupRateLen};
    if (supported.size() > LEGACY_RATE_MAX) {
        LOG(LOG_RA, LOG_ERROR, "%s():wrong SUPP RATES., Len=%d\n", "VSMPSetSupportMCS", peer->SupRateLen);
        supported = DEFAULT_RATES;
    }
    const u32 room = LEGACY_RATE_MAX - supported.size();
    for (const u8 rate : supported)
        add_legacy_rate(entry, rate & 0x7F);
    for (u32 i = 0; i < peer->ExtRateLen && i < room; i++)
        add_legacy_rate(entry, peer->ExtRate[i] & 0x7F);
}

bool needs_rate_switching(const MAC_TABLE_ENTRY &entry)
{
    if (entry.EntryType == ENTRY_TYPE_FREE || !entry.wdev || !entry.wdev->bAutoTxRateSwitch)
        return false;
    return !is_peer_type(entry.EntryType) || entry.Sst == SST_ASSOC;
}

using RatePass = void(VSMP_ADAPTER *, u8 wcid);
void for_each_rate_switching_station(VSMP_ADAPTER *pAd, RatePass pass)
{
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd) && pAd->chipCap.hif_type == HIF_QL; wcid++) {
        if (needs_rate_switching(pAd->MacTab.Content[wcid]))
            pass(pAd, wcid);
    }
}

} // namespace

// Queues the station's operating mode for the firmware, or its fixed rate if it has one. Doesn't wait for the request,
// because the thread that runs the requests also calls this function.
static void send_operating_mode(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    constexpr RA_PARAM what{.Type = RA_PARAM_OPERATING_MODE};
    RAParamUpdate(pAd, entry, &what);
}

void RAInit(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    LOG(LOG_RA, LOG_TRACE, "%s\n", __func__);
    os_zero_mem(&entry->RaEntry, sizeof(entry->RaEntry));
    entry->RaInternal = {.MinRatePER = 0xFF, .TpInterval = 256};
    raWrapperEntrySet(pAd, entry, &entry->RaEntry);

    if (pAd->chipCap.fw_rate_adapt) {
        entry->RaEntry.fgRaValid = 1;
        WifiSysRaInit(pAd, entry);
    }
    pAd->LastTxRate = rate_bits(phy_cfg_to_rate_word(entry->RaEntry.CurrPhy));
    raWrapperEntryRestore(pAd, entry, &entry->RaEntry);
    if (entry->FixedRate.Type)
        send_operating_mode(pAd, entry);
}

void fix_rate(MAC_TABLE_ENTRY *entry)
{
    const RA_PHY_CFG rate = rate_word_to_phy_cfg(entry->HTPhyMode);
    entry->FixedRate = {.Type = RA_PARAM_FIXED_RATE,
                        .Mode = rate.Mode,
                        .Bw = rate.BW,
                        .Mcs = rate.MCS,
                        .VhtNss = rate.VhtNss,
                        .ShortGi = rate.ShortGI,
                        .Preamble = TRUE,
                        .Stbc = raStbcSettingCheck(rate.STBC, rate.Mode, rate.MCS, rate.VhtNss, 0, 0),
                        .Ldpc = u8(rate.ldpc ? 3 : 0)};
}

void count_tx_by_mcs(MAC_TABLE_ENTRY *entry, TX_RATE_WORD rate, u32 sent, u32 failed)
{
    const u32 mcs = rate.MODE == MODE_VHT ? rate.MCS & 0xF : rate.MCS;
    if (rate.MODE < MODE_HTMIX || mcs >= std::size(entry->McsTxCount))
        return;
    entry->McsTxCount[mcs] += sent;
    entry->McsTxFailCount[mcs] += std::min(failed, sent);
}

void update_peer_operating_mode(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry)
{
    const u8 before = entry->HTPhyMode.BW, now = max_tx_width_to_peer(pAd, entry);
    if (now == before && rx_nss_field_of_peer(pAd, entry) == entry->RaEntry.OpModeRxNss)
        return;
    LOG(LOG_RA, LOG_INFO, "%s: wcid %d, width from %d to %d\n", __func__, entry->wcid, before, now);
    entry->HTPhyMode.BW = now & 3;
    send_operating_mode(pAd, entry);
    if (now != before)
        WifiSysUpdateBeamforming(pAd, entry);
}

void update_station_operating_modes(VSMP_ADAPTER *pAd, const WDEV *bss)
{
    each_station(pAd, [&](MAC_TABLE_ENTRY &station) {
        if (station.wdev == bss && station.Sst == SST_ASSOC)
            update_peer_operating_mode(pAd, &station);
    });
}

static Status send_ra_param(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RA_PARAM *param, bool waits)
{
    if (entry->RaEntry.fgRaValid != 1)
        return STATUS_OK;
    LOG(LOG_RA, LOG_TRACE, "%s, Field=%d\n", "RAParamUpdate", param->Type);
    raWrapperEntrySet(pAd, entry, &entry->RaEntry);
    if (!pAd->chipCap.fw_rate_adapt)
        return STATUS_OK;
    const bool fixes = param->Type == RA_PARAM_FIXED_RATE || param->Type == RA_PARAM_FIXED_RATE_WITH_FALLBACK;
    if (fixes || !entry->FixedRate.Type)
        return WifiSysUpdateRa(pAd, entry, param, waits);
    // The station has a fixed rate, which the firmware drops when it receives `param`. So the fixed rate is sent again
    // afterwards. For a new operating mode, only the fixed rate is sent: it contains the channel width.
    const RA_PARAM again = fixed_rate_for_width(entry->FixedRate, max_tx_width_to_peer(pAd, entry));
    if (param->Type != RA_PARAM_OPERATING_MODE && WifiSysUpdateRa(pAd, entry, param, waits) != STATUS_OK)
        return STATUS_FAIL;
    return WifiSysUpdateRa(pAd, entry, &again, waits);
}

void RAParamUpdate(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RA_PARAM *param)
{
    // if there is no memory for the request, the firmware's rate adaptation learns the change from lost frames
    ignore_failure(send_ra_param(pAd, entry, param, false));
}

Status send_ra_param_and_wait(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *entry, const RA_PARAM *param)
{
    return send_ra_param(pAd, entry, param, true);
}

void VSMPSetSupportMCS(VSMP_ADAPTER *, u8 op_mode, MAC_TABLE_ENTRY *entry, const PEER_RATES *peer)
{
    u16 *const vht[] = {&entry->SupportVHTMCS1SS, &entry->SupportVHTMCS2SS, &entry->SupportVHTMCS3SS,
                        &entry->SupportVHTMCS4SS};
    entry->SupportRateMode = entry->SupportCCKMCS = entry->SupportOFDMMCS = 0;
    entry->SupportHTMCS = 0;
    for (u16 *map : vht)
        *map = 0;
    add_legacy_rates(entry, peer);

    WDEV *wdev = entry->wdev;
    if (!wdev || (wdev->wdev_type == WDEV_TYPE_APCLI && wdev->func_idx >= MAX_APCLI_NUM))
        return;
    if (peer->HtCapLen && op_mode == OPMODE_AP) {
        for (u32 mcs = 0; mcs < 32; mcs++) {
            if (wdev->DesiredHtPhyInfo.MCSSet[mcs / 8] & peer->HtMcsSet[mcs / 8] & 1 << mcs % 8)
                entry->SupportHTMCS |= 1u << mcs;
        }
        if (entry->SupportHTMCS)
            entry->SupportRateMode |= RATES_HT;
    }
    if (peer->VhtCapLen && wdev->DesiredHtPhyInfo.VhtEnable) {
        // Bitmaps of the supported MCS. The index is the 2-bit value that VhtRxMcsMap contains for each number of
        // streams.
        constexpr u16 sets[] = {0x0FF, 0x1FF, 0x3FF, 0};
        const u8 own_streams = wlan_config_get_tx_stream(wdev);
        for (u32 streams = 0; streams < own_streams && streams < std::size(vht); streams++) {
            *vht[streams] = sets[peer->VhtRxMcsMap >> 2 * streams & 3];
            if (*vht[streams])
                entry->SupportRateMode |= RATES_VHT;
        }
    }
}

void raWrapperEntrySet(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry, RA_ENTRY_INFO *info)
{
    const u8 valid = info->fgRaValid;
    const bool very_wide = entry->MaxHTPhyMode.BW == BW_160;
    const u8 width = max_tx_width_to_peer(pAd, entry);
    TX_RATE_WORD rate = entry->HTPhyMode;
    rate.BW = width & 3;
    *info = {
        .fgRaValid = valid,
        .Wcid = entry->wcid,
        .fgAutoTxRateSwitch = entry->fgAutoTxRateSwitch,
        .PhyMode = entry->wdev->PhyMode,
        .Channel = entry->wdev->channel,
        .Bw = HcGetBw(pAd, entry->wdev),
        .CapBit0 = (entry->CapFlags & STA_CAP_WMM) != 0,
        .CapBit4 = (entry->CapFlags & STA_CAP_SGI20) != 0,
        .CapBytes = {(entry->HtCapInfo & HT_CAP_SGI40) != 0, (entry->HtCapInfo & HT_CAP_TX_STBC) != 0,
                     (entry->HtCapInfo & HT_CAP_RX_STBC) != 0, (entry->HtCapInfo & HT_CAP_LDPC) != 0},
        .HtParam1 = entry->MmpsMode,
        .AvgRssi = {entry->AvgRssi[0], entry->AvgRssi[1], entry->AvgRssi[2]},
        .Support256QamOn24G = u8(entry->Support256QamOn24G    ? QAM256_PEER
                                 : pAd->CommonCfg.GBand256Qam ? QAM256_WANTED
                                                              : 0),
        .HtParam2 = entry->MpduDensity,
        .SupRateNum = entry->SupRateNum,
        .SupportRateMode = entry->SupportRateMode,
        .SupportCCKMCS = entry->SupportCCKMCS,
        .SupportOFDMMCS = entry->SupportOFDMMCS,
        .SupportHTMCS = entry->SupportHTMCS,
        .SupportVHTMCS1SS = entry->SupportVHTMCS1SS,
        .SupportVHTMCS2SS = entry->SupportVHTMCS2SS,
        .SupportVHTMCS3SS = very_wide ? u16(0) : entry->SupportVHTMCS3SS,
        .SupportVHTMCS4SS = very_wide ? u16(0) : entry->SupportVHTMCS4SS,
        .OpModeNotifyValid = operating_mode_source(pAd, entry).OpModeNotifyValid || width != entry->MaxHTPhyMode.BW,
        .OpModeChannelWidth = width,
        .OpModeRxNss = rx_nss_field_of_peer(pAd, entry),
        .ClientStatusFlags = entry->CapFlags,
        .MaxPhy = rate_word_to_phy_cfg(entry->MaxHTPhyMode),
        .CurrPhy = rate_word_to_phy_cfg(rate),
    };
}

void raWrapperEntryRestore(VSMP_ADAPTER *, MAC_TABLE_ENTRY *entry, const RA_ENTRY_INFO *info)
{
    entry->MaxHTPhyMode = phy_cfg_to_rate_word(info->MaxPhy);
    entry->HTPhyMode = phy_cfg_to_rate_word(info->CurrPhy);
    entry->LastTxRate = rate_bits(entry->HTPhyMode);
}

void raWrapperConfigSet(VSMP_ADAPTER *pAd, WDEV *wdev, RA_COMMON_INFO *info)
{
    *info = {
        .OpMode = pAd->OpMode,
        .AntennaDiversity = pAd->Mlme.RxAntEvalEnable,
        .RdgSupport = pAd->CommonCfg.HtRdg,
        .TxStream = wlan_config_get_tx_stream(wdev),
        .RxStream = wlan_config_get_rx_stream(wdev),
        .RateAlg = pAd->RateAlg,
        .switches = {pAd->RateSwitchPending},
        .PhyCaps = pAd->chipCap.phy_feature_flags,
        .RateAdaptInterval = pAd->RateAdaptInterval,
        .QuickResponseInterval = pAd->QuickResponseInterval,
    };
}

void StaRecAutoRateParamSet(const RA_ENTRY_INFO *info, StaRecRa *element)
{
    *element = {
        .header = {StaRecRa::TAG, sizeof(StaRecRa)},
        .valid = info->fgRaValid,
        .auto_rate = info->fgAutoTxRateSwitch,
        .phy_mode = info->PhyMode,
        .channel = info->Channel,
        .bw = info->Bw,
        .wmm = info->CapBit0,
        .sgi20 = info->CapBit4,
        .sgi40 = info->CapBytes[0],
        .tx_stbc = info->CapBytes[1],
        .rx_stbc = info->CapBytes[2],
        .ldpc = info->CapBytes[3],
        .smps = info->HtParam1,
        .qam256_on_2g = info->Support256QamOn24G,
        .mpdu_density = info->HtParam2,
        .reserved19 = info->Reserved64,
        .rate_num = info->SupRateNum,
        .rate_modes = info->SupportRateMode,
        .cck = info->SupportCCKMCS,
        .ofdm = info->SupportOFDMMCS,
        .ht = info->SupportHTMCS,
        .vht = {info->SupportVHTMCS1SS, info->SupportVHTMCS2SS, info->SupportVHTMCS3SS, info->SupportVHTMCS4SS},
        .op_mode_notify = {info->OpModeNotifyValid, info->OpModeChannelWidth, info->OpModeRxNss, info->OpModeRxNssType},
        .client_flags = info->ClientStatusFlags,
        .max_phy = info->MaxPhy,
    };
}

void StaRecAutoRateCommCfgSet(const RA_COMMON_INFO *info, StaRecRaCommCfg *element)
{
    *element = {
        .header = {StaRecRaCommCfg::TAG, sizeof(StaRecRaCommCfg)},
        .op_mode = info->OpMode,
        .antenna_diversity = info->AntennaDiversity,
        .rdg = info->RdgSupport,
        .tx_stream = info->TxStream,
        .rx_stream = info->RxStream,
        .rate_alg = info->RateAlg,
        .values = {info->values[0], info->values[1], info->values[2], info->values[3]},
        .phy_caps = info->PhyCaps,
        .interval = info->RateAdaptInterval,
        .quick_interval = info->QuickResponseInterval,
    };
    os_move_mem(element->switches, info->switches, sizeof(element->switches));
    os_move_mem(element->more_switches, info->switches + 9, sizeof(element->more_switches));
}

void StaRecAutoRateUpdate(const RA_ENTRY_INFO *info, const RA_PARAM *param, StaRecRaUpdate *element)
{
    *element = {.header = {StaRecRaUpdate::TAG, sizeof(StaRecRaUpdate)}, .type = u8(param->Type)};
    switch (param->Type) {
    case RA_PARAM_OPERATING_MODE:
        os_move_mem(element->params, &info->OpModeNotifyValid, 4);
        element->params[0] = TRUE; // valid, even if the peer has withdrawn its limits
        break;
    case RA_PARAM_FIXED_RATE:
        os_move_mem(element->params, &param->Mode, 9);
        break;
    case RA_PARAM_FIXED_RATE_WITH_FALLBACK:
        os_move_mem(element->params, &param->Mode, 10);
        break;
    case RA_PARAM_SMPS:
        element->smps = info->HtParam1;
        break;
    }
}

bool raStbcSettingCheck(u8 stbc, u8 mode, u8 mcs, u8 vht_nss, u8 override1, u8 override2)
{
    const bool ht = mode == MODE_HTMIX || mode == MODE_HTGREENFIELD;
    const bool one_stream = (ht && mcs < 8) || (mode == MODE_VHT && vht_nss == 1);
    return stbc && one_stream && !override1 && !override2;
}

void APMlmeDynamicTxRateSwitching(VSMP_ADAPTER *pAd)
{
    // This periodic function can't wait for the lock. If a command holds the lock to set a fixed rate, the stations'
    // rates are updated at the next tick.
    if (ate_running(pAd) || !down_trylock(pAd->AutoRateLock))
        return;
    for_each_rate_switching_station(pAd, DynamicTxRateSwitchingAdaptQL);
    pAd->RateSwitchPending = 0;
    up(pAd->AutoRateLock);
}

void APQuickResponeForRateUpExec(void *, void *context, void *, void *)
{
    VSMP_ADAPTER *pAd = static_cast<VSMP_ADAPTER *>(context);
    pAd->QuickResponseRunning = 0;
    for_each_rate_switching_station(pAd, QuickResponeForRateAdaptQL);
}

void DynamicTxRateSwitchingAdaptQL(VSMP_ADAPTER *pAd, u8 wcid)
{
    MAC_TABLE_ENTRY *entry = &pAd->MacTab.Content[wcid];
    const u8 *table = nullptr;
    u8 size = 0;
    raWrapperEntrySet(pAd, entry, &entry->RaEntry);
    raSelectTxRateTable(pAd, entry, &table, &size);
    raWrapperEntryRestore(pAd, entry, &entry->RaEntry);
}

void QuickResponeForRateAdaptQL(VSMP_ADAPTER *pAd, u8 wcid)
{
    if (pAd->MacTab.Content[wcid].QuickResponse)
        DynamicTxRateSwitchingAdaptQL(pAd, wcid);
}

void raSelectTxRateTable(VSMP_ADAPTER *, MAC_TABLE_ENTRY *, const u8 **table, u8 *size)
{
    *table = nullptr;
    *size = 0;
    LOG(LOG_RA, LOG_ERROR, "%s:TX rate table is Null!\n", __func__);
}
