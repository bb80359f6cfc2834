#include "ql_wifi/txbf/cmm_txbf_ql.h"

#include "ql_wifi/embedded/common/modes/ht.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/mcu/cmd_sta_rec.h"
#include "ql_wifi/mcu/cmd_txbf.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/assoc_req.h"

#include <algorithm>

void ql_WrapSetETxBFCap(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 condition, le32 *ht_txbf_cap)
{
    const TXBF_CAP_CFG cfg{.RxPathNum = rx_path_num_of_wdev(pAd, wdev),
                           .pHtTxBFCap = ht_txbf_cap->byte,
                           .ETxBfEnCond = condition,
                           .ETxBfNoncompress = pAd->CommonCfg.ETxBfNoncompress};
    if (pAd->chipOps.SetETxBFCap)
        pAd->chipOps.SetETxBFCap(pAd, &cfg);
}

void ql_WrapSetVHTETxBFCap(VSMP_ADAPTER *pAd, const WDEV *wdev, u32 condition, le32 *vht_cap_info)
{
    const TXBF_CAP_CFG cfg{
        .TxPathNum = tx_path_num_of_wdev(pAd, wdev), .pVhtCapInfo = vht_cap_info->byte, .ETxBfEnCond = condition};
    if (pAd->chipOps.SetVHTETxBFCap)
        pAd->chipOps.SetVHTETxBFCap(pAd, &cfg);
}

// --- beamforming capabilities of stations ---------------------------------------------------------------------------
namespace {

enum : u32 { // bits of the HT Transmit Beamforming Capabilities field
    HT_BF_RX_NDP = 1u << 3,
    HT_BF_NONCOMPRESSED = 3u << 13,
    HT_BF_COMPRESSED = 3u << 15,
    HT_BF_NONCOMPRESSED_ANTENNAS = 3u << 21,
    HT_BF_COMPRESSED_ANTENNAS = 3u << 23,
    HT_BF_CHANNEL_ESTIMATION = 3u << 27,
};
enum : u32 { // bits of the VHT Capabilities Information field
    VHT_BF_SU_BEAMFORMER = 1u << 11,
    VHT_BF_SU_BEAMFORMEE = 1u << 12,
    VHT_BF_BEAMFORMEE_STS = 7u << 13,
    VHT_BF_SOUNDING_DIMENSIONS = 7u << 16,
    VHT_BF_MU_BEAMFORMER = 1u << 19,
    VHT_BF_MU_BEAMFORMEE = 1u << 20,
};

u32 read_capability_word(const u8 *bytes)
{
    le32 word;
    os_move_mem(&word, bytes, sizeof word);
    return word;
}

bool ql_clientSupportsETxBF(u32 cap, bool noncompressed_only)
{
    if (!(cap & HT_BF_RX_NDP))
        return false;
    return (cap & HT_BF_COMPRESSED && !noncompressed_only) || cap & HT_BF_NONCOMPRESSED;
}

bool ql_clientSupportsVhtETxBF(const VSMP_ADAPTER *pAd, u32 cap)
{
    return is_ql5290(pAd) && cap & (VHT_BF_SU_BEAMFORMEE | VHT_BF_MU_BEAMFORMEE);
}

} // namespace

bool ql_WrapClientSupportsETxBF(VSMP_ADAPTER *pAd, const u8 *ht_txbf_cap)
{
    return ql_clientSupportsETxBF(read_capability_word(ht_txbf_cap), pAd->CommonCfg.ETxBfNoncompress != 0);
}
bool ql_WrapClientSupportsVhtETxBF(VSMP_ADAPTER *pAd, const u8 *vht_cap_info)
{
    return ql_clientSupportsVhtETxBF(pAd, read_capability_word(vht_cap_info));
}

// --- association of a station ---------------------------------------------------------------------------------------
// Returns the number of antennas for sounding a station: at most as many as the station supports. The driver only
// stores this number, and never uses it.
static u8 sounding_streams(const VSMP_ADAPTER *pAd, const ASSOC_REQ_INFO *info, u8 antennas)
{
    const u32 cap = info->HtCapLen ? read_capability_word(info->HtCap + offsetof(HT_CAPABILITY, TxBFCap)) : 0;
    const bool noncompressed = pAd->CommonCfg.ETxBfNoncompress != 0;
    u32 streams = antennas;
    if (cap & HT_BF_COMPRESSED && !noncompressed)
        streams = std::min(streams, field_get(cap, HT_BF_COMPRESSED_ANTENNAS) + 1);
    if (cap & HT_BF_NONCOMPRESSED && noncompressed)
        streams = std::min(streams, field_get(cap, HT_BF_NONCOMPRESSED_ANTENNAS) + 1);
    return u8(streams);
}

void ql_WrapTxBFInit(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry, const ASSOC_REQ_INFO *info, u8 explicit_capable)
{
    const COMMON_CONFIG &cfg = pAd->CommonCfg;
    const u8 antennas = tx_path_num_of_wdev(pAd, pEntry->wdev);
    const u8 condition = explicit_capable ? u8(cfg.ETxBfEnCond) : u8(0);
    pEntry->TxBf = {.explicit_condition = condition,
                    .implicit_en = condition ? u8(0) : u8(cfg.ITxBfEn),
                    .sounding_streams = explicit_capable ? sounding_streams(pAd, info, antennas) : antennas};
}

// --- beamforming record of a station --------------------------------------------------------------------------------
namespace {

enum : u8 { TX_LEGACY = 1, TX_HT = 2, TX_VHT = 4 };
constexpr u8 IMPLICIT_TIMEOUT = 24, IMPLICIT_TIMEOUT_NARROW = 72;

// Limits for a station's beamforming record. In the record, all numbers of streams and antennas are stored minus 1.
struct SoundingLimits {
    u8 most;      // number of the band's antennas, minus 1
    u8 bw;        // BW_*
    u8 explicit_; // not used
};

u8 ht_streams_minus_one(const u8 *mcs_set) { return mcs_set[2] ? 2 : mcs_set[1] ? 1 : 0; }
// Returns the number of streams that the station sends, minus 1. The MCS set contains this number only if it differs
// from the number of streams that the station receives.
u8 ht_tx_streams_minus_one(const u8 *mcs_set)
{
    constexpr u8 defined = 0x01, unequal = 0x02, streams = 0x0C;
    const u8 how = mcs_set[12];
    return how & defined && how & unequal ? u8(field_get(how, streams)) : ht_streams_minus_one(mcs_set);
}
u8 vht_streams_minus_one(u16 mcs_map)
{
    u8 streams = 3;
    while (streams && (mcs_map >> 2 * streams & 3) == 3)
        streams--;
    return streams;
}

void fill_explicit_bf_fields(TXBF_STAREC &record, const SoundingLimits &shape, u32 antennas, u32 own_antennas,
                             u8 streams)
{
    record.ucNr = u8(std::min({antennas, own_antennas, u32(shape.most)}));
    record.ucNc = std::min(streams, record.ucNr);
    record.uciBfNcol = record.ucNc;
    record.uciBfTimeOut = IMPLICIT_TIMEOUT;
}

void fill_implicit_bf_fields(TXBF_STAREC &record, const SoundingLimits &shape, u8 streams)
{
    record.ucNr = shape.most;
    record.ucNc = std::min(streams, record.ucNr);
    record.uciBfNcol = streams;
    record.uciBfTimeOut = shape.bw <= BW_40 && record.ucNc == 0 ? IMPLICIT_TIMEOUT_NARROW : IMPLICIT_TIMEOUT;
}

void fill_ht_bf_record(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, SoundingLimits shape, TXBF_STAREC &record)
{
    const le32 cap = entry.HtTxBfCap;
    record.ucTxMode = TX_HT;
    record.fgETxBfCap = u8(pAd->chipOps.ClientSupportsETxBF(pAd, cap.byte) & pAd->CommonCfg.ETxBfEnCond);
    if (!record.fgETxBfCap)
        return fill_implicit_bf_fields(record, shape, ht_tx_streams_minus_one(entry.HtMcsSet));
    le32 own = 0;
    ql_WrapSetETxBFCap(pAd, entry.wdev, pAd->CommonCfg.ETxBfEnCond, &own);
    record.fgSU_MU = 0;
    fill_explicit_bf_fields(record, shape, field_get(cap, HT_BF_COMPRESSED_ANTENNAS),
                            field_get(own, HT_BF_CHANNEL_ESTIMATION), ht_streams_minus_one(entry.HtMcsSet));
    record.ucNdpRate = u8(8 * record.ucNr);
}

void fill_vht_bf_record(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, SoundingLimits shape, TXBF_STAREC &record)
{
    constexpr u8 slow = 9, ndp_rate_for_mu = 7;
    const le32 cap = entry.VhtCapInfo;
    record.ucTxMode = TX_VHT;
    record.fgSU_MU = 0;
    record.fgETxBfCap = u8(pAd->chipOps.ClientSupportsVhtETxBF(pAd, cap.byte) & pAd->CommonCfg.ETxBfEnCond);
    if (!record.fgETxBfCap)
        return fill_implicit_bf_fields(record, shape, vht_streams_minus_one(entry.VhtTxMcsMap));
    le32 own = 0;
    ql_WrapSetVHTETxBFCap(pAd, entry.wdev, pAd->CommonCfg.ETxBfEnCond, &own);
    record.fgSU_MU = own & VHT_BF_MU_BEAMFORMER && cap & VHT_BF_MU_BEAMFORMEE;
    record.ucSoundingPhy = 1;
    record.ucNdpaRate = record.ucReptPollRate = slow;
    record.ucNdpRate = record.fgSU_MU ? ndp_rate_for_mu : u8(0);
    fill_explicit_bf_fields(record, shape, field_get(cap, VHT_BF_BEAMFORMEE_STS),
                            field_get(own, VHT_BF_SOUNDING_DIMENSIONS), vht_streams_minus_one(entry.VhtRxMcsMap));
}

void fill_pfmu_memory_fields(const SoundingLimits &shape, TXBF_STAREC &record)
{
    constexpr u8 g_ru2PfmuMemReq[4][4] = {{}, {1, 1}, {2, 4, 4}, {3, 5, 6}}, g_aPfmuTimeOfMem20M[4] = {0, 1, 2, 2};
    const u8 rows = record.fgETxBfCap == 1 ? shape.most : record.ucNr;
    record.ucMemRequire20M = g_ru2PfmuMemReq[rows & 3][record.ucNc & 3];
    record.ucTotMemRequire = u8(g_aPfmuTimeOfMem20M[record.ucCBW & 3] * record.ucMemRequire20M);
    os_zero_mem(&record.ucMemRow0, 8); // the firmware allocates the memory blocks
    record.u2SmartAnt = 0;
}

struct RECORD_LINE {
    const char *text;
    u8 TXBF_STAREC::*field;
};
constexpr RECORD_LINE kLines[] = {
    {"fgSU_MU         = %d", &TXBF_STAREC::fgSU_MU},
    {"fgETxBfCap      = %d", &TXBF_STAREC::fgETxBfCap},
    {"ucNdpaRate      = %d", &TXBF_STAREC::ucNdpaRate},
    {"ucNdpRate       = %d", &TXBF_STAREC::ucNdpRate},
    {"ucReptPollRate  = %d", &TXBF_STAREC::ucReptPollRate},
    {"ucTxMode        = %d", &TXBF_STAREC::ucTxMode},
    {"ucNc            = %d", &TXBF_STAREC::ucNc},
    {"ucNr            = %d", &TXBF_STAREC::ucNr},
    {"ucCBW           = %d", &TXBF_STAREC::ucCBW},
    {"ucTotMemRequire = %d", &TXBF_STAREC::ucTotMemRequire},
    {"ucMemRequire20M = %d", &TXBF_STAREC::ucMemRequire20M},
    {"ucMemRow0       = %d", &TXBF_STAREC::ucMemRow0},
    {"ucMemCol0       = %d", &TXBF_STAREC::ucMemCol0},
    {"ucMemRow1       = %d", &TXBF_STAREC::ucMemRow1},
    {"ucMemCol1       = %d", &TXBF_STAREC::ucMemCol1},
    {"ucMemRow2       = %d", &TXBF_STAREC::ucMemRow2},
    {"ucMemCol2       = %d", &TXBF_STAREC::ucMemCol2},
    {"ucMemRow3       = %d", &TXBF_STAREC::ucMemRow3},
    {"ucMemCol3       = %d", &TXBF_STAREC::ucMemCol3},
};
constexpr RECORD_LINE kImplicitLines[] = {
    {"uciBfTimeOut    = 0x%x", &TXBF_STAREC::uciBfTimeOut},
    {"uciBfDBW        = %d", &TXBF_STAREC::uciBfDBW},
    {"uciBfNcol       = %d", &TXBF_STAREC::uciBfNcol},
    {"uciBfNrow       = %d", &TXBF_STAREC::uciBfNrow},
};

void print_bf_record_fields(const TXBF_STAREC &record, std::span<const RECORD_LINE> lines, const char *prefix = "")
{
    for (const RECORD_LINE &line : lines) {
        LOG_PIECE(LOG_BF, LOG_TRACE, "%s", prefix);
        LOG(LOG_BF, LOG_TRACE, line.text, record.*line.field);
    }
}

} // namespace

bool ql_AsicBfStaRecUpdate(VSMP_ADAPTER *pAd, WDEV *, u8, u8 wcid)
{
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    const TX_RATE_WORD setting = entry.MaxHTPhyMode;
    if (setting.MODE > MODE_VHT)
        return false;
    TXBF_STAREC &record = entry.rStaRecBf;
    const u8 hears = entry.RaEntry.fgRaValid ? entry.RaEntry.OpModeChannelWidth : u8(setting.BW);
    const SoundingLimits shape{.most = u8(tx_path_num_of_wdev(pAd, entry.wdev) - 1),
                               .bw = std::min(u8(setting.BW), hears)};
    if (setting.MODE == MODE_VHT)
        fill_vht_bf_record(pAd, entry, shape, record);
    else if (setting.MODE >= MODE_HTMIX)
        fill_ht_bf_record(pAd, entry, shape, record);
    else {
        record.ucTxMode = TX_LEGACY;
        record.fgETxBfCap = 0;
        fill_implicit_bf_fields(record, shape, 0);
        record.uciBfTimeOut = IMPLICIT_TIMEOUT;
    }
    record.uciBfNrow = shape.most;
    record.ucCBW = record.uciBfDBW = shape.bw;
    fill_pfmu_memory_fields(shape, record);

    LOG(LOG_BF, LOG_TRACE, "====================== BF StaRec Info =====================\n");
    print_bf_record_fields(record, kLines);
    if (!record.fgETxBfCap)
        print_bf_record_fields(record, kImplicitLines);
    LOG(LOG_BF, LOG_TRACE, "===========================================================\n");
    return true;
}

bool ql_AsicBfStaRecRelease(VSMP_ADAPTER *pAd, u8 bss_idx, u8 wcid)
{
    MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
    entry.rStaRecBf = {.u2PfmuId = PFMU_ID_NONE};
    if (!entry.wdev) {
        ASSERT_TEXT(entry.wdev, "pEntry->wdev");
        return false;
    }
    const Status status = CmdExtStaRecUpdate(pAd, {.BssIndex = bss_idx,
                                                   .WlanIdx = wcid,
                                                   .ConnectionState = STA_REC_STATE_CONNECT,
                                                   .MuarIdx = muar_idx_of(pAd, &entry),
                                                   .EnableFeature = STA_REC_BF,
                                                   .pEntry = &entry});
    if (status == STATUS_OK)
        return true;
    LOG(LOG_BF, LOG_ERROR, "Something wrong in the BF STA Rec update!!");
    return false;
}

void StaRecBfUpdate(const MAC_TABLE_ENTRY *pEntry, CMD_STAREC_BF_T *element)
{
    const TXBF_STAREC &record = pEntry->rStaRecBf;
    element->u2PfmuId = record.u2PfmuId;
    os_move_mem(&element->fgSU_MU, &record.fgSU_MU, 20); // copies the fields from fgSU_MU to ucMemCol3
    element->u2SmartAnt = record.u2SmartAnt;
    element->ucSEIdx = record.ucSEIdx;
    os_move_mem(&element->uciBfTimeOut, &record.uciBfTimeOut, 4);
}

void StaRecBfRead(VSMP_ADAPTER *pAd, const u8 *bytes)
{
    constexpr char prefix[] = "rStaRecBf.";
    TXBF_STAREC &record = pAd->rStaRecBf;
    os_move_mem(&record, bytes, sizeof record);
    LOG(LOG_BF, LOG_TRACE, "====================================== BF StaRec ============================\n");
    LOG(LOG_BF, LOG_TRACE, "rStaRecBf.u2PfmuId      = %d", u16(record.u2PfmuId));
    print_bf_record_fields(record, kLines, prefix);
    LOG(LOG_BF, LOG_TRACE, "rStaRecBf.ucSoundingPhy   = %d", record.ucSoundingPhy);
    LOG(LOG_BF, LOG_TRACE, "rStaRecBf.u2SmartAnt      = 0x%x", u16(record.u2SmartAnt));
    LOG(LOG_BF, LOG_TRACE, "rStaRecBf.ucSEIdx         = %d", record.ucSEIdx);
    print_bf_record_fields(record, kImplicitLines, prefix);
    LOG(LOG_BF, LOG_TRACE, "=============================================================================\n");
}

bool is_mu_capable(VSMP_ADAPTER *pAd, u8 wcid)
{
    return wcid < MAX_LEN_OF_MAC_TABLE && pAd->MacTab.Content[wcid].rStaRecBf.fgSU_MU;
}

// --- switching beamforming on and off -------------------------------------------------------------------------------
void ql_AsicClientBfCap(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY *pEntry)
{
    if (pAd->ApClientClusterEn == 1) // no code sets this field yet
        AsicTxBfApClientCluster(pAd, pEntry->wcid, pAd->ApClientClusterPfmuIdx);
}

Status ql_Trigger_Sounding_Packet(VSMP_ADAPTER *pAd, u8 enable, u32 period, u8 type, u8 mu_num, const u8 *wlan_idx)
{
    return CmdETxBfSoundingPeriodicTriggerCtrl(pAd, enable, period, type, mu_num, wlan_idx);
}

bool AsicTxBfEnCondProc(VSMP_ADAPTER *pAd, const TXBF_CAP_CFG &cfg)
{
    const bool on = cfg.ETxBfEn || cfg.ITxBfEn;
    bool done = true;
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.EntryType == ENTRY_TYPE_FREE || entry.EntryType & ENTRY_CAT_MCAST || entry.wdev != cfg.pWdev)
            continue;
        bool capable;
        if (cfg.PhyMode & WMODE_AC && is_5g_channel(cfg.Channel)) {
            const u32 cap = read_capability_word(cfg.pVhtCapInfo);
            LOG(LOG_BF, LOG_TRACE, "VHT mode!");
            LOG(LOG_BF, LOG_TRACE, "STA : Bfee Cap =%d, Bfer Cap =%d!", field_get(cap, VHT_BF_SU_BEAMFORMEE),
                field_get(cap, VHT_BF_SU_BEAMFORMER));
            capable = pAd->chipOps.ClientSupportsVhtETxBF(pAd, cfg.pVhtCapInfo);
        } else {
            LOG(LOG_BF, LOG_TRACE, "HT mode!");
            capable = pAd->chipOps.ClientSupportsETxBF(pAd, cfg.pHtTxBFCap);
        }
        LOG(LOG_BF, LOG_TRACE, "Final ETxBF status =%d!", capable);
        if (!on && CmdTxBfTxApplyCtrl(pAd, u8(wcid), FALSE, FALSE, FALSE, FALSE) != STATUS_OK)
            done = false;
        if (on && capable && CmdTxBfTxApplyCtrl(pAd, u8(wcid), TRUE, FALSE, TRUE, FALSE) != STATUS_OK)
            done = false;
    }
    return done;
}
