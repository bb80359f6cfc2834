// The private command "ATE=..." starts and stops test mode, test frames and carriers. It also starts calibrations. The
// other commands of this file set a channel or a transmission with all its parameters at once.
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_cal.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/commands/ate_args.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"

#include <cstring>

namespace {

// --- carriers and tones ---------------------------------------------------------------------------------------------
constexpr u32 TX_MODE = 3;
constexpr u32 CONTINUOUS = ATE_MODE_BIT_TXCONT | ATE_MODE_BIT_TXFRAME;

Status start_continuous_tx(VSMP_ADAPTER *pAd, u8 band, const char *)
{
    const Status status = QL_ATEStartContinousTx(pAd, TX_MODE, band);
    if (status == STATUS_OK)
        pAd->ATECtrl.Band[band].Mode |= CONTINUOUS;
    return status;
}

Status stop_continuous_tx(VSMP_ADAPTER *pAd, u8 band, const char *)
{
    u32 &mode = pAd->ATECtrl.Band[band].Mode;
    // If no carrier is being sent, ATE_MODE_BIT_TXFRAME stays set: it belongs to test frames or a tone, which the
    // command "TXSTOP" ends.
    if (!(mode & ATE_MODE_BIT_TXCONT))
        return STATUS_OK;
    LOG(LOG_BF, LOG_TRACE, "%s ,Stop Continuous Tx\n", "SetATE");
    if (const Status status = QL_ATEStopContinousTx(pAd, TX_MODE, band); status != STATUS_OK)
        // The carrier may still be sent: TXCONT stays set, and the end of the test tries to stop the carrier again.
        return status;
    mode &= ~CONTINUOUS;
    return STATUS_OK;
}

void set_tone_power(VSMP_ADAPTER *pAd, s8 power)
{
    constexpr s8 highest = 31;
    if (power >= highest)
        QL_ATESetTxTonePower(pAd, 15, (power - 30) * 2);
    else
        QL_ATESetTxTonePower(pAd, u8(power) >> 1 & 0xF, (power & 1) * 2);
}

template <u32 MODE_BIT, u32 FIRST, u32 SECOND> // FIRST, SECOND: tone types for antenna 1 and antenna 2
Status start_tone(VSMP_ADAPTER *pAd, u8 band, const char *)
{
    if (const Status refused = ate_check_start_allowed(pAd, band, ATE_START_CARRIER); refused != STATUS_OK)
        return refused;
    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    const s32 antenna = info.TxAntennaSel; // 1 or 2: a single antenna
    if (antenna == 1 || antenna == 2) {
        QL_ATEStartTxTone(pAd, antenna == 1 ? FIRST : SECOND);
        set_tone_power(pAd, pAd->ATECtrl.TxPower[antenna - 1]);
    } else {
        if (antenna == 0)
            LOG(LOG_BF, LOG_ERROR, "%s: not support two 2 TXCARR\n", "SetATE");
        QL_ATESetTxTonePower(pAd, 15, 0);
    }
    info.Mode |= MODE_BIT | ATE_MODE_BIT_TXFRAME;
    return STATUS_OK;
}

// --- calibrations ---------------------------------------------------------------------------------------------------
template <auto Store, u32 BANDS>
Status run_calibration(VSMP_ADAPTER *pAd, u8, const char *)
{
    return Store(pAd, BANDS);
}
constexpr u32 BOTH = 2;

template <u8 CAL_ID>
Status run_pre_calibration(VSMP_ADAPTER *pAd, u8, const char *parameter)
{
    s32 group = 0;
    if (parse_number_list(parameter, {&group, 1}))
        LOG(LOG_BF, LOG_OFF, "%s: ChGrpId %d\n", "SetATE", group);
    return QlATE_Pre_Cal_Proc(pAd, CAL_ID, u32(group));
}

Status write_pa_trim_values(VSMP_ADAPTER *pAd, u8, const char *parameter)
{
    s32 items[4] = {};
    const u32 num = parse_and_count_numbers(parameter, items, 16, '-');
    u32 words[4];
    for (u32 i = 0; i < std::size(words); i++) {
        words[i] = u32(items[i]);
        if (i < num)
            LOG(LOG_BF, LOG_OFF, "\33[42m%s: WF%d = 0x%08x\33[m\n", "SetATE", i, words[i]);
    }
    return QlATE_PA_Trim_Proc(pAd, words);
}

// --- MU-MIMO and beamforming ----------------------------------------------------------------------------------------
Status set_mu_and_explicit_bf_enabled(VSMP_ADAPTER *pAd, bool on)
{
    constexpr u8 users = 4;
    pAd->ATECtrl.MuEnable = pAd->ATECtrl.Band[0].ETxBf = on;
    pAd->ATECtrl.MuUsers = on ? users : 0;
    return STATUS_OK;
}
template <u8 ON>
Status set_explicit_bf_enabled(VSMP_ADAPTER *pAd, u8, const char *)
{
    pAd->ATECtrl.Band[0].ETxBf = ON;
    return STATUS_OK;
}

// --- the command "ATE" ----------------------------------------------------------------------------------------------
enum CONDITION : u8 { ALWAYS, IN_TEST, NOT_JUST_STARTED, NO_TEST };

struct MODE_ROW {
    const char *keyword;
    CONDITION condition;
    Status (*act)(VSMP_ADAPTER *, u8 band, const char *parameter);
    bool takes_parameter = false; // the parameter follows the keyword after one separator character
};

template <auto Operation>
Status run_on_card(VSMP_ADAPTER *pAd, u8, const char *)
{
    return Operation(pAd);
}
template <auto Operation>
Status run_on_band(VSMP_ADAPTER *pAd, u8 band, const char *)
{
    return Operation(pAd, band);
}

constexpr u32 TX_AND_RX = 3, STREAMS = 3, RX_PATH = 1;
constexpr MODE_ROW kModes[] = {
    {"ATESTART", NOT_JUST_STARTED, run_on_card<QL_ATEStart>},
    {"ATESTOP", IN_TEST, run_on_card<QL_ATEStop>},
    {"TRXENABLE", IN_TEST,
     [](VSMP_ADAPTER *pAd, u8 band, const char *) { return QlATESetMacTxRx(pAd, TX_AND_RX, TRUE, band); }},
    {"TRXDISABLE", IN_TEST,
     [](VSMP_ADAPTER *pAd, u8 band, const char *) { return QlATESetMacTxRx(pAd, TX_AND_RX, FALSE, band); }},
    {"TXSTREAM", IN_TEST,
     [](VSMP_ADAPTER *pAd, u8 band, const char *) { return QlATESetTxStream(pAd, STREAMS, band); }},
    {"RXSTREAM", IN_TEST, [](VSMP_ADAPTER *pAd, u8 band, const char *) { return QlATESetRxPath(pAd, RX_PATH, band); }},
    {"APSTOP", NO_TEST, run_on_card<QL_ATEStart>},
    {"APSTART", IN_TEST, run_on_card<QL_ATEStop>},
    {"TXFRAME", IN_TEST, run_on_band<QL_ATEStartTx>},
    {"TXFRAMESKB", IN_TEST, run_on_band<QL_ATEStartTxSKB>},
    {"RXFRAME", IN_TEST, run_on_band<QL_ATEStartRx>},
    {"TXSTOP", IN_TEST, run_on_band<QL_ATEStopTx>},
    {"RXSTOP", IN_TEST, run_on_band<QL_ATEStopRx>},
    {"TXCONT", IN_TEST, start_continuous_tx},
    {"TXCONTSTOP", IN_TEST, stop_continuous_tx},
    {"TXCARRSUPP", IN_TEST, start_tone<ATE_MODE_BIT_TXCARS, 1, 3>},
    {"TXCARR", IN_TEST, start_tone<ATE_MODE_BIT_TXCARR, 6, 7>},
    {"MUENABLE", ALWAYS, [](VSMP_ADAPTER *pAd, u8, const char *) { return set_mu_and_explicit_bf_enabled(pAd, true); }},
    {"MUDISABLE", ALWAYS,
     [](VSMP_ADAPTER *pAd, u8, const char *) {
         const Status status = set_mu_and_explicit_bf_enabled(pAd, false);
         return first_failure(status, AsicSetMacTxRx(pAd, 1, TRUE));
     }},
    {"BFENABLE", ALWAYS, set_explicit_bf_enabled<1>},
    {"BFDISABLE", ALWAYS, set_explicit_bf_enabled<0>},
    {"RX2GSELFTEST", IN_TEST, run_calibration<QlATE_DCOC_Cal_Store_Proc, ATE_CAL_2G>},
    {"RX5GSELFTEST", IN_TEST, run_calibration<QlATE_DCOC_Cal_Store_Proc, ATE_CAL_5G>},
    {"RXSELFTEST", IN_TEST, run_calibration<QlATE_DCOC_Cal_Store_Proc, BOTH>},
    {"TX2GDPD", IN_TEST, run_calibration<QlATE_DPD_Cal_Store_Proc, ATE_CAL_2G>},
    {"TX5GDPD", IN_TEST, run_calibration<QlATE_DPD_Cal_Store_Proc, ATE_CAL_5G>},
    {"TXDPD", IN_TEST, run_calibration<QlATE_DPD_Cal_Store_Proc, BOTH>},
    // "PRECALTX" must come before "PRECAL": a keyword with a parameter matches each text that begins with the keyword.
    {"PRECALTX", IN_TEST, run_pre_calibration<1>, true},
    {"PRECAL", IN_TEST, run_pre_calibration<0>, true},
    {"PATRIM", IN_TEST, write_pa_trim_values, true},
};

// Finds the row for a value of the command "ATE", and the parameter after the keyword. Returns null for an unknown
// keyword or a missing parameter.
const MODE_ROW *find_ate_mode(const char *text, const char **parameter)
{
    for (const MODE_ROW &row : kModes) {
        const u32 length = u32(std::strlen(row.keyword));
        if (!row.takes_parameter && std::strcmp(text, row.keyword) == 0)
            return &row;
        if (row.takes_parameter && std::strncmp(text, row.keyword, length) == 0) {
            *parameter = text + length + 1;
            return text[length] && **parameter ? &row : nullptr;
        }
    }
    return nullptr;
}

bool is_ate_mode_condition_met(CONDITION condition, const ATE_BAND_INFO &band)
{
    switch (condition) {
    case IN_TEST:
        return band.Mode & ATE_MODE_BIT_START;
    case NOT_JUST_STARTED: // no test runs, or something is active on this band
        return band.Mode != ATE_MODE_BIT_START || band.ToneRuns;
    case NO_TEST:
        return band.Mode == ATE_MODE_BIT_STOP;
    default:
        return true;
    }
}

} // namespace

bool SetATE(VSMP_ADAPTER *pAd, char *text)
{
    const char *mode = text_or_empty(text), *parameter = nullptr;
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    LOG(LOG_BF, LOG_OFF, "%s: Arg = %s\n", __func__, mode);
    const MODE_ROW *row = find_ate_mode(mode, &parameter);
    if (!row || !is_ate_mode_condition_met(row->condition, pAd->ATECtrl.Band[band])) {
        LOG(LOG_BF, LOG_ERROR, "%s: do nothing(param = (%s), mode = (%d))\n", __func__, mode,
            pAd->ATECtrl.Band[0].Mode);
        return true;
    }
    const Status status = row->act(pAd, u8(band), parameter);
    if (status != STATUS_OK)
        LOG(LOG_BF, LOG_ERROR, "%s RF-test stop fail, ret:%d\n", __func__, status);
    return status == STATUS_OK;
}

// --- commands that set the channel ----------------------------------------------------------------------------------
bool SetATEChannel(VSMP_ADAPTER *pAd, char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    LOG(LOG_BF, LOG_OFF, "%s, band:%x: Channel = %s\n", __func__, band, text_or_empty(text));
    enum { CHANNEL, CHANNEL_BAND, PRI_SEL, CHANNEL_2, NUM };
    s32 number[NUM] = {};
    parse_and_count_numbers(text, number);
    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    info.Channel = u8(number[CHANNEL]);
    info.Channel2 = u8(number[CHANNEL_2]);
    if (QL_ATESetChannel(pAd, u8(band), u32(number[PRI_SEL]), u8(number[CHANNEL_BAND])) == STATUS_OK)
        return true;
    LOG(LOG_BF, LOG_ERROR, "%s, format: ch:ch_band:pri_sel:ch_2\n", __func__);
    return false;
}

static bool SetATETxBw(VSMP_ADAPTER *pAd, char *text)
{
    const s8 band = QL_ATEGetBandIdxByIf(pAd);
    if (band < 0)
        return false;
    LOG(LOG_BF, LOG_OFF, "%s: Bw = %s\n", __func__, text_or_empty(text));
    const u32 bw = u32(parse_number(text));
    pAd->ATECtrl.Band[band].PerPktBW = ate_channel_to_frame_bw(u8(bw));
    return QL_ATESetBW(pAd, bw, u8(band)) == STATUS_OK;
}

static bool set_ate_channel_ext(VSMP_ADAPTER *pAd, char *text)
{
    enum { BAND, CHANNEL, CHANNEL_2, SYS_BW, PKT_BW, PRI_SEL, REASON, CHANNEL_BAND, NUM };
    LOG(LOG_BF, LOG_OFF, "%s: Arg = %s\n", __func__, text_or_empty(text));
    s32 number[NUM];
    const u32 num = parse_and_count_numbers(text, number);
    ATE_BAND_INFO *band = num < NUM ? nullptr : find_ate_band(pAd, number[BAND]);
    if (!band)
        return false;
    ate_set_bandwidths(band, __func__, u32(number[SYS_BW]), u32(number[PKT_BW]));
    band->Channel = u8(number[CHANNEL]);
    band->Channel2 = u8(number[CHANNEL_2]);
    band->PriSel = u8(number[PRI_SEL]);
    band->ChannelBand = u8(number[CHANNEL_BAND]);
    const Status status = QL_ATESetChannel(pAd, u8(number[BAND]), band->PriSel, band->ChannelBand);
    LOG_PIECE(LOG_BF, LOG_OFF, "%s:len:%x, band_idx:%x, ch0:%u, ch1:%u, sys_bw:%x, bw_conver:%x, ", __func__, num,
              number[BAND], band->Channel, band->Channel2, number[SYS_BW], band->BW);
    LOG_PIECE(LOG_BF, LOG_OFF, "perpkt_bw:%x, pri_sel:%x, pri_ch:%u\n", number[PKT_BW], band->PriSel, 0);
    return status == STATUS_OK;
}

// --- the command that starts a transmission -------------------------------------------------------------------------
static bool set_ate_start_tx_ext(VSMP_ADAPTER *pAd, char *text)
{
    enum { BAND, COUNT, PHY, MCS, POWER, STBC, LDPC, IBF, EBF, WCID, AIFS, GI, TX_PATH, NSS, NUM };
    LOG(LOG_BF, LOG_OFF, "%s: Arg = %s\n", __func__, text_or_empty(text));
    s32 number[NUM];
    ATE_BAND_INFO *band = parse_and_count_numbers(text, number) < NUM ? nullptr : find_ate_band(pAd, number[BAND]);
    if (!band || ate_check_start_allowed(pAd, number[BAND], ATE_START_FRAMES) != STATUS_OK)
        return false;
    if (ate_mcs32_lacks_40mhz(*band, u8(number[MCS]))) {
        LOG(LOG_BF, LOG_ERROR, "%s:Bandwidth must to be 40 at MCS 32\n", __func__);
        return false;
    }

    const u8 band_idx = u8(number[BAND]);
    const u32 gap = u32(number[AIFS]);
    band->TxCount = number[COUNT] ? u32(number[COUNT]) : ATE_TX_ENDLESS;
    band->TxMode = u8(number[PHY]);
    band->Mcs = u8(number[MCS]);
    band->Stbc = u8(number[STBC]);
    band->Ldpc = u8(number[LDPC]);
    band->ITxBf = u8(number[IBF]);
    band->ETxBf = u8(number[EBF]);
    band->TxAntennaSel = number[TX_PATH];
    band->Nss = u8(number[NSS]);
    band->IPG = gap;
    band->Sgi = u8(number[GI]);
    pAd->ATECtrl.Wcid = u8(number[WCID]);

    Status status = QL_ATESetTxPower0(
        pAd,
        {.Power = u32(number[POWER]), .Channel = band->Channel, .Band = band_idx, .ChannelBand = band->ChannelBand});
    if (status == STATUS_OK)
        status = QL_ATESetSlotTime(pAd, gap, gap, band_idx);
    if (status == STATUS_OK)
        status = QL_ATEStartTx(pAd, band_idx);
    LOG(LOG_BF, LOG_OFF, "%s, band_idx:%u, pkt_cnt:%u, phy:%u, mcs:%u, stbc:%u, ldpc:%u\n", __func__, band_idx,
        band->TxCount, band->TxMode, band->Mcs, band->Stbc, band->Ldpc);
    LOG(LOG_BF, LOG_OFF, "%s, ibf:%u, ebf:%u, wlan_id:%u, aifs:%u, gi:%u, tx_path:%x, nss:%x\n", __func__, band->ITxBf,
        band->ETxBf, pAd->ATECtrl.Wcid, gap, band->Sgi, band->TxAntennaSel, band->Nss);
    return status == STATUS_OK;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"ATE", SetATE},
    {"ATECHANNEL", SetATEChannel},
    {"ATETXBW", SetATETxBw},
    {"ATECHANNELEXT", set_ate_channel_ext},
    {"ATESTARTTXEXT", set_ate_start_tx_ext},
};
const COMMAND_FILE ate_mode_cmds{.set = kSet};
