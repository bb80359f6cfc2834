#include "ql_wifi/mcu/cmd_channel.h"

#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/hw_ctrl/asic/cmm_phy.h"
#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

// --- power limits of a channel ----------------------------------------------------------------------------------

static constexpr u8 NO_LIMIT = 63;

// Calls `use` with the limits of each table row that contains the channel. Each call overwrites the limits, so the last
// of these rows applies.
template <class Row, class Use>
static void for_each_power_limit_row(const char *name, ListLink *list, u8 channel, u8 band, Use use)
{
    for (POWER_ROW &link : ListEach<&POWER_ROW::list>(list)) {
        const auto &row = static_cast<const Row &>(link);
        LOG(LOG_FW, LOG_INFO, "%s: channel = %d, start_ch = %d , Band = %d", name, channel, row.StartChannel, row.band);
        LOG(LOG_FW, LOG_INFO, "%s: ch->num = %d", name, row.num);
        const u8 *end = row.Channel + row.num;
        const u8 *at = row.band == band ? std::find(row.Channel, end, channel) : end;
        if (at == end)
            continue;
        LOG(LOG_FW, LOG_INFO, "%s: In for loop, channel = %d, ch->Channel[%d] = %d", name, channel, at - row.Channel,
            *at);
        use(row.limits);
    }
}

using SKU_LIMITS = SINGLE_SKU_CH_POWER::Limits;
enum : u8 { // where the limits of these rates begin in SKU_LIMITS
    CCK = offsetof(SKU_LIMITS, CCK),
    OFDM = offsetof(SKU_LIMITS, OFDM),
    VHT20 = offsetof(SKU_LIMITS, VHT20),
    VHT40 = offsetof(SKU_LIMITS, VHT40),
};

// Offset in SKU_LIMITS of the power limit for each CCK, OFDM and HT rate. HT has no limits of its own, and uses those
// of OFDM and VHT. The VHT rates are not in this table: their limits are sent in the order of SKU_LIMITS.
static constexpr u8 kLimitOfRate[] = {
    CCK,   CCK + 1, OFDM,      OFDM + 1,  OFDM + 2,  OFDM + 3,  OFDM + 4,  //
    VHT20, OFDM,    VHT20 + 1, VHT20 + 2, VHT20 + 3, VHT20 + 3, VHT20 + 4, //
    VHT40, OFDM,    VHT40 + 1, VHT40 + 2, VHT40 + 3, VHT40 + 3, VHT40 + 4, //
};
static_assert(std::size(kLimitOfRate) + sizeof(SKU_LIMITS::VHT20) * 4 == TX_POWER_COMP_NUM);

static void log_power_limits(const SKU_LIMITS &limits)
{
    constexpr struct {
        const char *text;
        u8 at, count;
        // Number in brackets in the log text: `first` for the first value, and `step` more for each further value.
        s8 first, step;
    } rows[] = {
        {"CCK[%d]: 0x%x ", CCK, 2, 0, 1},
        {"OFDM[%d]: 0x%x ", OFDM, 5, 0, 1},
        {"VHT20[%d]: 0x%x ", VHT20, 7, 0, 1},
        {"VHT40[%d]: 0x%x ", VHT40, 7, 0, 1},
        {"VHT80[%d]: 0x%x ", offsetof(SKU_LIMITS, VHT80), 7, 0, 1},
        {"VHT160[%d]: 0x%x ", offsetof(SKU_LIMITS, VHT160), 7, 0, 1},
        {"TxStreamDelta(%dT): 0x%x (ref to 4T)", offsetof(SKU_LIMITS, PwrTxStreamDelta), 3, 3, -1},
        {"TxNSSDelta(%dSS): 0x%x (ref to 4SS)", offsetof(SKU_LIMITS, PwrTxNSSDelta), 4, 1, 1},
    };
    const u8 *bytes = reinterpret_cast<const u8 *>(&limits);
    for (const auto &row : rows)
        for (u32 i = 0; i < row.count; i++)
            LOG(LOG_FW, LOG_INFO, row.text, row.first + s32(i) * row.step, bytes[row.at + i]);
}

// Returns the increase of the power limits on a band with fewer than four TX paths, in units of 0.5 dB.
static u8 stream_power_offset(const SKU_LIMITS &limits, u8 tx_streams)
{
    constexpr const char *texts[] = {"ch->PwrTxStreamDelta[0] = %d ", "ch->PwrTxStreamDelta[1] = %d ",
                                     "ch->PwrTxStreamDelta[2] = %d "};
    LOG(LOG_FW, LOG_INFO, "TxStream = %d ", tx_streams);
    if (tx_streams < 1 || tx_streams > 4)
        LOG(LOG_FW, LOG_INFO, "The TxStream value is invalid. ");
    if (tx_streams < 1 || tx_streams > 3)
        return 0;
    const u32 row = 3 - tx_streams;
    LOG(LOG_FW, LOG_INFO, texts[row], limits.PwrTxStreamDelta[row]);
    return limits.PwrTxStreamDelta[row];
}

void ql_FillSkuParameter(VSMP_ADAPTER *pAd, u8 channel, u8 band, u8 tx_streams, u8 power[SKU_POWER_NUM])
{
    const auto fill = [&](const SKU_LIMITS &limits) {
        log_power_limits(limits);
        const u8 offset = stream_power_offset(limits, tx_streams);
        LOG(LOG_FW, LOG_INFO, "TxOffset = %d ", offset);
        const u8 *bytes = reinterpret_cast<const u8 *>(&limits);
        for (u32 rate = 0; rate < TX_POWER_COMP_NUM; rate++) {
            constexpr u32 listed = std::size(kLimitOfRate);
            const u8 limit = bytes[rate < listed ? kLimitOfRate[rate] : VHT20 + rate - listed];
            power[rate] = limit ? u8(limit + offset) : NO_LIMIT;
        }
        os_move_mem(power + TX_POWER_COMP_NUM, limits.PwrTxNSSDelta, sizeof(limits.PwrTxNSSDelta));
        for (u32 i = 0; i < SKU_POWER_NUM; i++)
            LOG(LOG_FW, LOG_INFO, "txPowerSku[%d]: 0x%x ", i, power[i]);
    };
    for_each_power_limit_row<SINGLE_SKU_CH_POWER>(__func__, &pAd->SingleSkuPwrList, channel, band, fill);
}

void ql_FillBFBackoff(VSMP_ADAPTER *pAd, u8 channel, u8 band, u8 power[3])
{
    const auto fill = [power](const BF_BACKOFF_CH_POWER::Limits &limits) {
        for (u32 i = 0; i < std::size(limits.MaxPower); i++) {
            power[i] = limits.MaxPower[i] ? limits.MaxPower[i] : NO_LIMIT;
            LOG(LOG_FW, LOG_INFO, "Max Power[%d]: 0x%x ", i, limits.MaxPower[i]);
            LOG(LOG_FW, LOG_INFO, "BFPowerBackOff[%d]: 0x%x ", i, power[i]);
        }
    };
    for_each_power_limit_row<BF_BACKOFF_CH_POWER>(__func__, &pAd->BfBackOffPwrList, channel, band, fill);
}

void ql_FillBfBackOffParameter(VSMP_ADAPTER *pAd, u8 nss, u8 gain[4])
{
    if (!is_on_list(&pAd->BfGainList))
        return;
    for (const BF_GAIN &row : ListEach<&BF_GAIN::list>(&pAd->BfGainList)) {
        const u8 *end = row.Nss + row.num;
        if (row.StartNss <= nss && std::find(row.Nss, end, nss) != end) {
            os_move_mem(gain, row.Gain, sizeof row.Gain);
            return;
        }
    }
}

// --- channel switch ---------------------------------------------------------------------------------------------

enum : u8 { SWITCH_NORMAL = 0, SWITCH_DFS = 5, SWITCH_SCAN = 9 }; // CmdChanSwitch::reason

static u8 channel_switch_reason(const VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg)
{
    if (cfg.bScan)
        return pAd->ChipID == CHIP_ID_QL5290 ? SWITCH_SCAN : SWITCH_NORMAL;
    return cfg.bDnlCal ? SWITCH_DFS : SWITCH_NORMAL;
}

// Returns by how many dB the transmit power is reduced for a power percentage. A percentage of 0 gives no reduction,
// like 100.
static u8 power_drop_for_percentage(u32 percentage)
{
    constexpr struct {
        u8 above, drop;
    } rows[] = {{90, 0}, {60, 1}, {30, 3}, {15, 6}, {9, 9}, {0, 12}};
    if (percentage >= 100)
        return 0;
    for (const auto &row : rows)
        if (percentage > row.above)
            return row.drop;
    return 0;
}

static bool is_valid_central_channel(const char *name, u8 central_channel)
{
    if (central_channel == 0)
        LOG(LOG_FW, LOG_ERROR, "%s: central channel = 0 is invalid", name);
    return central_channel != 0;
}

// Builds a command with the power limits of the channel `limits_of`. If the table of power limits does not contain this
// channel, each rate gets the default limit.
static CmdChanSwitch make_channel_switch_command(VSMP_ADAPTER *pAd, const CHANNEL_SWITCH_CFG &cfg, u8 limits_of,
                                                 u8 default_limit)
{
    CmdChanSwitch cmd{.control_channel = cfg.ControlChannel,
                      .central_channel = cfg.CentralChannel,
                      .bw = GetCfgBw2RawBw(cfg.Bw),
                      .tx_streams = cfg.TxStream,
                      .rx_streams = cfg.RxStream,
                      .reason = channel_switch_reason(pAd, cfg),
                      .band = cfg.BandIdx,
                      .control_channel2 = cfg.ControlChannel2,
                      .channel_band = cfg.Channel_Band};
    os_fill_mem(cmd.power, TX_POWER_COMP_NUM, default_limit);
    LOG(LOG_FW, LOG_INFO, " fg5Gband = 0x%x ", is_5g_channel(cfg));
    const u8 streams = tx_path_num_of_band(pAd, is_5g_channel(cfg));
    ql_FillSkuParameter(pAd, limits_of, is_5g_channel(cfg), streams, cmd.power);
    return cmd;
}

static void store_sent_power_limits(VSMP_ADAPTER *pAd, const char *name, const CmdChanSwitch &cmd)
{
    u8(&kept)[TX_POWER_COMP_NUM] = pAd->TxPowerSKU[cmd.band % HDEV_BAND_NUM];
    os_move_mem(kept, cmd.power, sizeof kept);
    for (u32 i = 0; i < TX_POWER_COMP_NUM; i++)
        LOG(LOG_FW, LOG_INFO, "%s: CmdChanSwitch.aucTxPowerSKU[%d]: 0x%x ", name, i, cmd.power[i]);
    for (u32 i = 0; i < TX_POWER_COMP_NUM; i++)
        LOG(LOG_FW, LOG_INFO, "%s: pAd->TxPowerSKU[%d]: 0x%x ", name, i, kept[i]);
}

Status QlCmdChannelSwitch(VSMP_ADAPTER *pAd, CHANNEL_SWITCH_CFG cfg)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_CHANNEL_SWITCH,
                      .flags = FW_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = EventExtCmdResult,
                      .wait_ms = 5000};
    if (!is_valid_central_channel(__func__, cfg.CentralChannel))
        return STATUS_INVALID;
    LOG(LOG_FW, LOG_ERROR, "%s: control_chl = %d,control_ch2=%d, central_chl = %d DBDCIdx= %d, Band= %d ", __func__,
        cfg.ControlChannel, cfg.ControlChannel2, cfg.CentralChannel, cfg.BandIdx, cfg.Channel_Band);
    LOG(LOG_FW, LOG_ERROR, "BW = %d,TXStream = %d, RXStream = %d, scan(%d)", cfg.Bw, cfg.TxStream, cfg.RxStream,
        cfg.bScan);

    CMD_MSG *msg = alloc_cmd(pAd, op, sizeof(CmdChanSwitch));
    if (!msg)
        return send_built_cmd(pAd, __func__, op, msg);

    const u8 band = cfg.BandIdx % HDEV_BAND_NUM;
    DfsSetScanRunning(pAd, band, cfg.bScan != 0);
    CmdChanSwitch cmd =
        make_channel_switch_command(pAd, cfg, is_5g_channel(cfg) ? cfg.ControlChannel : cfg.CentralChannel, NO_LIMIT);
    cmd.outband_freq = cfg.OutbandFreq;
    cmd.tx_power_drop = power_drop_for_percentage(pAd->CommonCfg.TxPowerPercentage[band]);
    LOG(LOG_FW, LOG_INFO, " TxPowerDrop = 0x%x ", cmd.tx_power_drop);
    append_to_cmd(msg, cmd);
    const Status status = send_built_cmd(pAd, __func__, op, msg);
    if (status != STATUS_OK) {
        // the last accepted channel switch still applies, so LastSwitch, Operating and TxPowerSKU keep their values
        DfsSetScanRunning(pAd, band, pAd->LastSwitch[band].bScan != 0);
        return status;
    }
    store_sent_power_limits(pAd, __func__, cmd);
    pAd->LastSwitch[band] = cfg;
    if (!cfg.bScan)
        pAd->Operating[band] = cfg;
    return STATUS_OK;
}

// --- antennas ---------------------------------------------------------------------------------------------------

static u8 rx_antenna_mask(const CHANNEL_SWITCH_CFG &cfg)
{
    if (cfg.Bw == BW_160 || cfg.Bw == BW_8080)
        return cfg.RxStream < 2 ? 0x5 : 0xF;
    const u32 antennas = (1u << std::min<u32>(cfg.RxStream, 8)) - 1;
    return u8(antennas << 2 * (cfg.BandIdx % HDEV_BAND_NUM));
}

Status QlCmdSetTxRxPath(VSMP_ADAPTER *pAd, CHANNEL_SWITCH_CFG *cfg)
{
    constexpr u8 no_limit = 255;
    if (!is_valid_central_channel(__func__, cfg->CentralChannel))
        return STATUS_INVALID;
    if (cfg->Bw == BW_160 || cfg->Bw == BW_8080) // at these widths, each stream needs two antennas
        cfg->TxStream = cfg->TxStream == 1 ? 2 : 4;
    CmdChanSwitch cmd = make_channel_switch_command(pAd, *cfg, cfg->ControlChannel, no_limit);
    cmd.rx_streams = rx_antenna_mask(*cfg);
    LOG(LOG_FW, LOG_TRACE,
        "%s: control_chl = %d,control_ch2=%d, central_chl = %d, BW = %d,TXStream = %d, \t\tRXStream = %d,RXPath = %x, "
        "BandIdx =%d,  scan(%d), Channel_Band = %d",
        __func__, cfg->ControlChannel, cfg->ControlChannel2, cfg->CentralChannel, cfg->Bw, cfg->TxStream, cfg->RxStream,
        cmd.rx_streams, cfg->BandIdx, cfg->bScan, cfg->Channel_Band);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_SET_RX_PATH), cmd);
}

// --- off-channel periods ----------------------------------------------------------------------------------------

Status QlCmdBgndScan(VSMP_ADAPTER *pAd, u32 channel_word, u32 path_word)
{
    constexpr u8 no_limit = 255;
    const auto byte = [](u32 word, u32 index) { return u8(word >> 8 * index); };
    const u8 bw = byte(channel_word, 2);
    CmdChanSwitch cmd{.control_channel = byte(channel_word, 0),
                      .central_channel = byte(channel_word, 1),
                      .bw = GetCfgBw2RawBw(bw),
                      .tx_streams = byte(channel_word, 3),
                      .rx_streams = byte(path_word, 0),
                      .reason = byte(path_word, 1),
                      .band = byte(path_word, 2)};
    if (!is_valid_central_channel(__func__, cmd.central_channel))
        return STATUS_INVALID;
    LOG(LOG_FW, LOG_TRACE,
        "%s: control_ch = %d, central_chl = %d, BW = %d,TXStream = %d, RXPath = %d, BandIdx = %d, Reason(%d)", __func__,
        cmd.control_channel, cmd.central_channel, bw, cmd.tx_streams, cmd.rx_streams, cmd.band, cmd.reason);
    LOG(LOG_FW, LOG_TRACE,
        "%s: control_ch = %d, central_chl = %d, BW = %d,TXStream = %d, RXStream = %d, BandIdx=%d, Reason(%d)", __func__,
        cmd.control_channel, cmd.central_channel, cmd.bw, cmd.tx_streams, cmd.rx_streams, cmd.band, cmd.reason);
    os_fill_mem(cmd.power, TX_POWER_COMP_NUM, no_limit);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_SET_RX_PATH), cmd);
}

Status QlCmdBgndScanNotify(VSMP_ADAPTER *pAd, u32 function_and_status)
{
    const u8 function = u8(function_and_status), status = u8(function_and_status >> 8);
    LOG(LOG_FW, LOG_TRACE, "%s: NotifyFunc = %d, BgndScanStatus = %d", __func__, function, status);
    LOG(LOG_FW, LOG_TRACE, "%s: ucNotifyFunc = %d, ucBgndScanStatus = %d", __func__, function, status);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_BGND_SCAN_NOTIFY), std::array<u8, 4>{function, status});
}

struct ChPrivilege {
    u8 reserved0[2];
    u8 request, control_channel, ext_cha, band, reserved6[10];
};
WIRE_SIZE(ChPrivilege, 16);

static u8 extension_side(u8 control_channel, u8 central_channel, u8 bw)
{
    if (bw == BW_40)
        return control_channel < central_channel ? EXT_CHA_ABOVE : EXT_CHA_BELOW;
    if (bw != BW_20)
        LOG(LOG_FW, LOG_ERROR, "unknown bandwidth = %d", bw);
    return EXT_CHA_NONE;
}

Status CmdChPrivilege(VSMP_ADAPTER *pAd, u8 request, u8 control_channel, u8 central_channel, u8 bw)
{
    constexpr FwOp op{.ext = 0, .flags = FW_SEND_ONLY, .cmd = CMD_ID_CH_PRIVILEGE, .result = FW_RESULT_RET};
    if (!is_valid_central_channel(__func__, central_channel))
        return STATUS_INVALID;
    return send_cmd(pAd, __func__, op,
                    ChPrivilege{.request = request,
                                .control_channel = control_channel,
                                .ext_cha = extension_side(control_channel, central_channel, bw),
                                .band = u8(is_5g_channel(central_channel) ? 2 : 1)});
}
