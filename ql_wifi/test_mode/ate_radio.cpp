#include "ql_wifi/test_mode/ate_radio.h"

#include "ql_wifi/chip/ql5290_cal.h"
#include "ql_wifi/chip/ql5290_channel.h"
#include "ql_wifi/embedded/common/power/radio_power.h"
#include "ql_wifi/embedded/common/tasks/mlme_periodic.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/mcu/cmd_channel.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/mcu/cmd_tx_power.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_tx.h"

#include <algorithm>
#include <utility>

static constexpr u32 REPORT_WAIT_MS = 30; // time for the firmware's report, which may arrive after the command's answer

// --- MAC settings --------------------------------------------------------------------------------------------------
static Status send_ate_command(VSMP_ADAPTER *pAd, u8 type, std::array<u8, 12> param)
{
    CMD_ATE_TEST cmd{.testing = TRUE, .function = type};
    os_move_mem(cmd.param, param.data(), param.size());
    return QlCmdATETest(pAd, cmd);
}

Status QlATESetMacTxRx(VSMP_ADAPTER *pAd, u32 selector, u32 enable, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, TxRx:%x, Enable:%x, BandIdx:%x\n", __func__, selector, enable, band);
    return send_ate_command(pAd, ATE_MAC_SWITCH, {u8(selector), u8(enable), band});
}

Status QlATESetRxPath(VSMP_ADAPTER *pAd, u32 path_mask, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, RxPathSel:%x BandIdx:%x\n", __func__, path_mask, band);
    return send_ate_command(pAd, ATE_RX_PATH, {u8(band ? path_mask << 2 : path_mask), band});
}

Status QlATESetRxFilter(VSMP_ADAPTER *pAd, const ATE_RX_FILTER &filter)
{
    LOG(LOG_BF, LOG_TRACE, "%s, BandIdx:%x\n", __func__, filter.Band);
    if (filter.Promiscuous)
        return send_ate_command(pAd, ATE_RX_FILTER_MASK, {1, 0, filter.Band});
    const le32 mask = filter.FrameMask;
    return send_ate_command(pAd, ATE_RX_FILTER_MASK,
                            {0, filter.Report, filter.Band, 0, mask.byte[0], mask.byte[1], mask.byte[2], mask.byte[3]});
}

Status QlATESetTxStream(VSMP_ADAPTER *pAd, u32 streams, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, StreamNum:%x BandIdx:%x\n", __func__, streams, band);
    return send_ate_command(pAd, ATE_TX_STREAM, {u8(streams), band});
}

Status QL_ATESetRXFilterPktLen(VSMP_ADAPTER *pAd, u8 on, u8 band, u32 length)
{
    LOG(LOG_BF, LOG_TRACE, "%s, Enable:%d Band:%d RxPktLen:%d \n", __func__, on, band, length);
    return QlCmdRxFilterPktLen(pAd, on, band, length);
}

Status QL_ATESetSlotTime(VSMP_ADAPTER *pAd, u32 slot, u32 sifs, u8 band)
{
    constexpr u8 rifs = 2;
    constexpr u16 eifs = 360;
    LOG(LOG_BF, LOG_TRACE, "%s, SlotTime:%d, SifsTime:%d Band:%d\n", __func__, slot, sifs, band);
    return QlCmdATESetSlotTime(pAd, u8(slot), u8(sifs), rifs, eifs, band);
}

Status QL_ATESetAIFS(VSMP_ADAPTER *pAd, u32 value)
{
    constexpr u32 aifsn = 1;
    LOG(LOG_BF, LOG_TRACE, "%s, Value:%x\n", __func__, value);
    return QlAsicSetWmmParam(pAd, 0, 0, aifsn, value);
}

static Status activate_own_mac(VSMP_ADAPTER *pAd, u8 band, u8 omac_idx, const u8 *addr)
{
    // The address is recorded first: it may become active even if the firmware's answer to the command is lost.
    ate_mark_own_mac_for_cleanup(pAd, band, omac_idx);
    return AsicDevInfoUpdate(pAd, omac_idx, addr, band, TRUE, DEVINFO_ACTIVE_FEATURE);
}

Status QL_ATESetAutoResp(VSMP_ADAPTER *pAd, u8 band, const u8 *addr, u8 on)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    const u8 own_mac = band ? 17 : 0; // index of the card's MAC address for which the band acknowledges frames
    u8 *own = pAd->ATECtrl.Band[band].Addr3;
    if (on)
        os_move_mem(own, addr, ADDR_LEN);
    return activate_own_mac(pAd, band, own_mac, on ? own : pAd->ApCfg.MBSSID[0].wdev.if_addr);
}

Status QL_ATEDevInfoUpdate(VSMP_ADAPTER *pAd, u8 band, u8 omac_idx, const u8 *addr)
{
    LOG(LOG_BF, LOG_TRACE, "%s, Band:%d OwnMacIdx:%d Bssid:%pM\n", __func__, band, omac_idx, addr);
    return activate_own_mac(pAd, band, omac_idx, addr);
}

Status QL_ATEBssInfoUpdate(VSMP_ADAPTER *pAd, u8 omac_idx, u8 bss_idx, const u8 *bssid)
{
    LOG(LOG_BF, LOG_TRACE, "%s, OwnMacIdx:%d BssIdx:%d Bssid:%pM\n", __func__, omac_idx, bss_idx, bssid);
    // BSS_INFO_OWN_MAC gives the BSS the card's MAC address omac_idx. Without this bit, the BSS keeps its last address.
    BSS_INFO_ARGUMENT bss{.State = BSS_INFO_STATE_ACTIVE,
                          .OwnMacIdx = omac_idx,
                          .BssIndex = bss_idx,
                          .NetworkType = NETWORK_INFRA,
                          .ConnectionType = CONN_TYPE_INFRA_AP,
                          .BssInfoFeature = BSS_INFO_OWN_MAC | BSS_INFO_BASIC};
    os_move_mem(bss.Bssid, bssid, ADDR_LEN);
    ate_mark_bss_for_cleanup(pAd, bss_idx);
    return AsicBssInfoUpdate(pAd, bss);
}

Status QL_OnOffRDD(VSMP_ADAPTER *pAd, u32 detector, u32 selection, u32 start)
{
    LOG(LOG_BF, LOG_TRACE, "%s, ARB Rx On:%x\n", __func__, start);
    for (u8 band = 0; band < ate_band_count(pAd); band++) {
        // If the band receives test frames, reception continues when the detector stops.
        const bool receives = pAd->ATECtrl.Band[band].Mode & ATE_MODE_BIT_RXFRAME;
        if (const Status status = QlATESetMacTxRx(pAd, ATE_MAC_RXV, start || receives, band); status != STATUS_OK)
            return status;
    }
    return QlCmdSetRDDTestExt(pAd, detector, selection, start);
}

Status QL_ATEFWPacketCMDClockSwitchDisable(VSMP_ADAPTER *pAd, u8 disable)
{
    LOG(LOG_BF, LOG_TRACE, "%s, isDsiable=%d \n", __func__, disable);
    return QlCmdClockSwitchDisable(pAd, disable);
}

Status QL_ATEGetFWInfo(VSMP_ADAPTER *pAd, u8 info[36])
{
    constexpr u32 length = 36;
    const CHIP_CAP &cap = pAd->chipCap;
    if (!cap.fw_image || cap.fw_len < length)
        return STATUS_FAIL;
    os_move_mem(info, cap.fw_image + cap.fw_len - length, length);
    return STATUS_OK;
}

// --- antennas ------------------------------------------------------------------------------------------------------
// Register fields that switch the CCK and OFDM paths of an antenna on or off. If the card has two bands, each band has
// two antennas, and rows with one_band_only are skipped.
struct PATH_FIELD {
    u32 reg, mask;
    u8 on, off;
    u8 antenna;
    bool one_band_only;
};
static constexpr PATH_FIELD kPaths[] = {
    {0x810600D0, 0x0000001F, 0x08, 0x1B, 0, false}, {0x810600D4, 0x001F0000, 0x0E, 0x1B, 1, false},
    {0x810600DC, 0x0000000F, 0x00, 0x0F, 2, true},  {0x810600E0, 0x000F0000, 0x06, 0x0F, 3, true},
    {0x810600D4, 0x00001F00, 0x0D, 0x1B, 0, true},  {0x810600CC, 0x1F000000, 0x13, 0x1B, 1, true},
    {0x810600E0, 0x00000F00, 0x05, 0x0F, 2, false}, {0x810600E4, 0x0F000000, 0x0B, 0x0F, 3, false},
};

static Status write_register_field_by_fw(VSMP_ADAPTER *pAd, u32 reg, u32 mask, u32 value)
{
    REG_ACCESS access{reg, 0};
    if (const Status status = QlCmdMultipleMacRegAccessRead(pAd, &access, 1); status != STATUS_OK)
        return status;
    return CmdIOWrite32(pAd, reg, word_with_field(access.Value, mask, value));
}

static Status set_rf_path_register(VSMP_ADAPTER *pAd, u32 antenna, u32 value)
{
    constexpr u32 reg = 0x48, mask = 0x3FF00000;
    u32 word = 0;
    if (const Status status = QlCmdRFRegAccessRead(pAd, antenna, reg, &word); status != STATUS_OK)
        return status;
    return QlCmdRFRegAccessWrite(pAd, antenna, reg, word_with_field(word, mask, value));
}

// Switches the CCK and OFDM paths of antennas on or off. antennas: a bit for each antenna. Returns the first failure.
static Status set_antenna_paths_enabled(VSMP_ADAPTER *pAd, u32 antennas, bool on)
{
    Status status = STATUS_OK;
    const auto keep = [&status](Status result) { status = first_failure(status, result); };
    for (const PATH_FIELD &field : kPaths)
        if (antennas >> field.antenna & 1 && !(field.one_band_only && pAd->CommonCfg.dbdc_mode))
            keep(write_register_field_by_fw(pAd, field.reg, field.mask, on ? field.on : field.off));
    for (u32 antenna = 0; antenna < 4; antenna++)
        if (antennas >> antenna & 1)
            keep(set_rf_path_register(pAd, antenna, on ? 0x003 : 0x288));
    return status;
}

// Returns a bit for each antenna path of one band.
static u32 path_mask_per_band(const VSMP_ADAPTER *pAd) { return pAd->CommonCfg.dbdc_mode ? 0x3 : 0xF; }
static u32 antenna_mask_of_band(const VSMP_ADAPTER *pAd, u8 band) { return path_mask_per_band(pAd) << 2 * band; }

Status QlATEInitCCK_OFDM_Path(VSMP_ADAPTER *pAd, u8 band)
{
    const u32 antennas = antenna_mask_of_band(pAd, band);
    LOG(LOG_BF, LOG_TRACE, "%s Reset WF_%d\n", __func__, __builtin_ctz(antennas));
    return set_antenna_paths_enabled(pAd, antennas, true);
}

Status QlATESetCCK_OFDM_Path(VSMP_ADAPTER *pAd, s32 selection, u8 band)
{
    const u32 chosen = u32(selection) & path_mask_per_band(pAd);
    // All antennas stay on if the mask has no antenna of this band, or if "selection" is no mask: a negative value
    // selects a spatial extension.
    if (selection <= 0 || !chosen)
        return STATUS_OK;
    const u32 off = antenna_mask_of_band(pAd, band) & ~(chosen << 2 * band);
    for (u32 antenna = 0; antenna < 4; antenna++)
        if (off >> antenna & 1)
            LOG(LOG_BF, LOG_TRACE, "%s Disable WF_%d, TxSel=%x\n", __func__, antenna, selection);
    return set_antenna_paths_enabled(pAd, off, false);
}

Status QL_ATESetRxAntenna(VSMP_ADAPTER *pAd, u32 selection, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s: Ant = 0x%x, band_idx = %d \n", __func__, selection, band);
    ATE_BAND_INFO *info = find_ate_band(pAd, band);
    if (!info)
        return STATUS_FAIL;
    info->RxAntennaSel = selection;
    return QlATESetRxPath(pAd, selection, band);
}

Status QL_ATESetAntennaPort(VSMP_ADAPTER *pAd, u8 rf_mode_mask, u8 rf_port_mask, u8 ant_port_mask)
{
    LOG(LOG_BF, LOG_TRACE, "%s, RfModeMask:%d RfPortMask:%d AntPortMask:%d\n", __func__, rf_mode_mask, rf_port_mask,
        ant_port_mask);
    return QlCmdSetAntennaPort(pAd, rf_mode_mask, rf_port_mask, ant_port_mask);
}

// --- channel switch of a test --------------------------------------------------------------------------------------
// Returns how many 20 MHz channels a channel of this width contains. Any of them can be the control channel.
static u32 num_control_channel_positions(u8 bw)
{
    constexpr u8 by_bw[] = {1, 2, 4, 8, 1, 1, 8};
    return bw < std::size(by_bw) ? by_bw[bw] : 1;
}

// Returns the number of the control channel: the 20 MHz part at position pri_sel of the band's channel, which may be
// wider. Returns -1 if there is no such part.
static s32 find_control_channel(const ATE_BAND_INFO &info, u32 pri_sel)
{
    const u32 num = num_control_channel_positions(info.BW);
    if (num == 1)
        return info.Channel;
    if (pri_sel >= num) {
        LOG(LOG_BF, LOG_ERROR, "%s, Invalid pri_sel:%x, Set Channel Fail\n", "QL_ATESetChannel", pri_sel);
        return -1;
    }
    const bool two = info.BW == BW_8080, upper = two && pri_sel >= 4;
    const s32 centre = !two    ? info.Channel
                       : upper ? std::max(info.Channel, info.Channel2)
                               : std::min(info.Channel, info.Channel2);
    const s32 offset = two ? 4 * s32(pri_sel % 4) - 6 : 4 * s32(pri_sel) - 2 * s32(num - 1);
    if (centre + offset >= 1 && centre - offset > 0)
        return centre + offset;
    LOG(LOG_BF, LOG_ERROR, "%s, Invalid Control Channel:%u|%u, Set Channel Fail\n", "QL_ATESetChannel", centre,
        centre + offset);
    return -1;
}

static u8 clamp_streams(u32 streams, u32 most) { return u8(std::clamp<u32>(streams, 1, most)); }

static u8 num_tx_streams(const ATE_BAND_INFO &info, u32 most)
{
    const bool beamforms = info.TxMode >= MODE_HTMIX && (info.ETxBf || info.ITxBf);
    return clamp_streams(beamforms ? u32(std::countr_one(u32(info.TxAntennaSel))) : most, most);
}

static u8 num_rx_streams(const ATE_BAND_INFO &info, u32 most)
{
    const u32 paths = info.RxAntennaSel & 0xF; // with two segments, a stream uses two paths: n and n + 2
    return clamp_streams(hweight32(ate_has_two_segments(info.BW) ? paths & paths >> 2 : paths), most);
}

// Returns whether the card has external power amplifiers. The firmware reports this in an event after the command's
// answer. If no event arrives within 30 ms, returns the last known value.
static bool query_external_amplifiers(VSMP_ADAPTER *pAd)
{
    constexpr u8 unknown = 0xFF;
    const u8 before = pAd->EPAInfo;
    pAd->EPAInfo = unknown;
    if (QlEPAcheck(pAd) == STATUS_OK)
        poll_until(REPORT_WAIT_MS, [pAd] { return pAd->EPAInfo != unknown; });
    if (pAd->EPAInfo == unknown)
        pAd->EPAInfo = before;
    return pAd->EPAInfo;
}

static Status send_training_frames(VSMP_ADAPTER *pAd, u8 band, u8 bw, u8 nss)
{
    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    info.PerPktBW = bw;
    info.TxMode = MODE_VHT;
    info.Nss = nss;
    info.Mcs = 9;
    info.TxLength = 100;
    const Status status = QL_ATEStartTx(pAd, band);
    msleep(25);
    const Status stopped = QL_ATEStopTx(pAd, band);
    return first_failure(status, stopped);
}

// Waits until TxDoneCount has not changed for 10 ms. The chip has then returned all earlier frames, and TxDoneCount
// counts only frames that the caller sends afterwards.
static void wait_for_last_frames(const ATE_BAND_INFO &info)
{
    constexpr u32 silence_ms = 10;
    for (u32 done = ~info.TxDoneCount; done != info.TxDoneCount; msleep(silence_ms))
        done = info.TxDoneCount;
}

// Trains the transmit power control (TSSI): the firmware measures the strength of test frames on both halves of the
// channel, and gives both halves the same strength.
static Status train_tssi(VSMP_ADAPTER *pAd, u8 band)
{
    ATE_BAND_INFO &info = pAd->ATECtrl.Band[band];
    Status status = ate_stop_frames_and_mps(pAd, band); // stops the frames that the test is sending
    const auto keep = [&status](Status result) { status = first_failure(status, result); };
    wait_for_last_frames(info);
    const u32 done = info.TxDoneCount, count = std::exchange(info.TxCount, ATE_TX_ENDLESS);
    keep(QlATETSSITracking(pAd, 1));
    keep(QlATEFCBWCfg(pAd, 1));
    keep(send_training_frames(pAd, band, BW_80, 4));
    keep(QlTSSICompBackup(pAd, 1));
    keep(QlATEFCBWCfg(pAd, 0));
    keep(send_training_frames(pAd, band, BW_160, 2));
    keep(QlTSSICompBackup(pAd, 0));
    keep(QlTSSICompCfg(pAd));
    keep(QlATETSSITracking(pAd, 0));
    keep(QlATEFCBWCfg(pAd, 1));
    wait_for_last_frames(info);
    info.TxDoneCount = done;
    info.TxCount = count;
    LOG(LOG_BF, LOG_TRACE, "%s, TSSI Training Done \n", "QL_ATESetChannel");
    return status;
}

Status QL_ATESetChannel(VSMP_ADAPTER *pAd, u8 band, u32 pri_sel, u8 channel_band)
{
    ATE_BAND_INFO *info = find_ate_band(pAd, band);
    const s32 control = info ? find_control_channel(*info, pri_sel) : -1;
    if (control < 0 || !ate_running(pAd)) // refused outside a test, because the access point would lose its channel
        return STATUS_INVALID;
    info->ControlChannel = u8(control);
    info->ChannelBand = is_5g_channel(info->Channel) ? u8(1) : channel_band;

    const u32 most = std::max(pAd->chipCap.max_path_num / (pAd->CommonCfg.dbdc_mode ? 2 : 1), 1);
    const CHANNEL_SWITCH_CFG cfg{.ControlChannel = u8(control),
                                 .ControlChannel2 = info->BW == BW_8080 ? info->Channel2 : u8(0),
                                 .CentralChannel = info->Channel,
                                 .Bw = info->BW,
                                 .TxStream = num_tx_streams(*info, most),
                                 .RxStream = num_rx_streams(*info, most),
                                 .BandIdx = band,
                                 .Channel_Band = channel_band,
                                 .OutbandFreq = info->OutbandFreq};
    LOG(LOG_BF, LOG_TRACE, "%s, T/Rx_sel:%x %x, T/Rx Stream:%x %x, phymode:%x\n", __func__, info->TxAntennaSel,
        info->RxAntennaSel, cfg.TxStream, cfg.RxStream, info->TxMode);
    Status status = QlATESetTxStream(pAd, cfg.TxStream, band);
    ql5290_apply_cal_data(pAd, cfg);
    if (status == STATUS_OK)
        status = QlCmdChannelSwitch(pAd, cfg);
    LOG(LOG_BF, LOG_OFF, "%s, band_idx:%u, bw:%x, ch:%u, ctrl_ch:%u, cntl_ch2:%u, pri_sel:%x\n", __func__, band,
        info->BW, info->Channel, control, cfg.ControlChannel2, pri_sel);
    if (status != STATUS_OK)
        return status;
    pAd->TunedChannel[band] = info->Channel;

    if (ate_has_two_segments(info->BW) && !query_external_amplifiers(pAd))
        status = train_tssi(pAd, band);
    send_bf_backoff(pAd, cfg, info->BFBackoffEn);
    return status;
}

// --- transmit power ------------------------------------------------------------------------------------------------
Status QL_ATESetTxPowerX(VSMP_ADAPTER *pAd, const ATE_TXPOWER &power)
{
    const ATE_BAND_INFO *info = find_ate_band(pAd, power.Band);
    if (!info)
        return STATUS_FAIL;
    const u32 channel = power.Channel ? power.Channel : info->Channel;
    const u32 channel_band = is_5g_channel(channel) ? 1 : info->ChannelBand ? info->ChannelBand : power.ChannelBand;
    LOG(LOG_BF, LOG_TRACE, "%s Channel:%d Power:%x Ch_Band:%d Ant:%d\n", __func__, channel, power.Power, channel_band,
        power.Ant);
    if (!power.Power)
        return STATUS_OK;
    if (power.Ant < std::size(pAd->ATECtrl.TxPower))
        pAd->ATECtrl.TxPower[power.Ant] = s8(power.Power);
    return QlCmdSetTxPowerCtrl(pAd, u8(power.Ant), u8(power.Power), u8(channel), power.Band, u8(channel_band));
}

static Status set_antenna_power(VSMP_ADAPTER *pAd, const char *name, u32 antenna, ATE_TXPOWER power)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", name);
    power.Ant = antenna;
    return QL_ATESetTxPowerX(pAd, power);
}
Status QL_ATESetTxPower0(VSMP_ADAPTER *pAd, ATE_TXPOWER power) { return set_antenna_power(pAd, __func__, 0, power); }
Status QL_ATESetTxPower1(VSMP_ADAPTER *pAd, ATE_TXPOWER power) { return set_antenna_power(pAd, __func__, 1, power); }
Status QL_ATESetTxPower2(VSMP_ADAPTER *pAd, ATE_TXPOWER power) { return set_antenna_power(pAd, __func__, 2, power); }
Status QL_ATESetTxPower3(VSMP_ADAPTER *pAd, ATE_TXPOWER power) { return set_antenna_power(pAd, __func__, 3, power); }

Status QL_ATESetPowerDropLevel(VSMP_ADAPTER *pAd, u32 level, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, PowerDropLevel:%d, Band:%d\n", __func__, level, band);
    return QlCmdATESetPowerDropLevel(pAd, u8(level), band);
}

Status QL_ATEGetTxPower(VSMP_ADAPTER *pAd, u32 channel, u8 band, u32 channel_band, ATE_EFUSE_POWER *found)
{
    LOG(LOG_BF, LOG_TRACE, "%s, Channel:%d Band:%d Ch_Band:%d\n", __func__, channel, band, channel_band);
    TX_POWER_INFO info{};
    const Status status = QlCmdGetTxPower(pAd, 1, u8(channel), band, u8(channel_band), &info);
    msleep(REPORT_WAIT_MS);
    if (status != STATUS_OK)
        return status;
    *found = {.EfuseAddr = info.Address, .Power = info.Power};
    LOG(LOG_BF, LOG_TRACE, "%s, EfuseAddr:%d Power:%d \n", __func__, found->EfuseAddr, found->Power);
    return STATUS_OK;
}

Status QL_ATESetTxFreqOffset(VSMP_ADAPTER *pAd, u32 offset)
{
    pAd->ATECtrl.Band[0].FreqOffset = offset;
    return QlCmdSetFreqOffset(pAd, offset);
}

Status QL_ATEGetTxFreqOffset(VSMP_ADAPTER *pAd, u32 *offset)
{
    const Status status = QlCmdGetFreqOffset(pAd, offset);
    msleep(REPORT_WAIT_MS);
    return status;
}

Status QL_ATESetTSSI(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    QlAsicSetTSSI(pAd, on, band);
    return STATUS_OK;
}

Status QL_ATESetDPD(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    QlAsicSetDPD(pAd, on, band);
    return STATUS_OK;
}

Status QL_ATESetCfgOnOff(VSMP_ADAPTER *pAd, u32 type, u32 on, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s, Type:%d Enable:%d Band:%d \n", __func__, type, on, band);
    return QlCmdCfgOnOff(pAd, u8(type), on, band);
}

Status QL_ATEGetCfgOnOff(VSMP_ADAPTER *pAd, u32 type, u8 band, u32 *on)
{
    u8 enabled = 0;
    const Status status = QlCmdGetCfgOnOff(pAd, u8(type), band, &enabled);
    msleep(REPORT_WAIT_MS);
    if (status == STATUS_OK)
        *on = enabled;
    return status;
}

Status QL_ATELowPower(VSMP_ADAPTER *pAd, u32 enter)
{
    if (!enter) // QLMlmeLpExit() ends low power without starting the access point. The end of the test starts it
        return pAd->LowPower ? QLMlmeLpExit(pAd) : STATUS_OK;
    if (!pAd->LowPower)
        MlmeLpEnter(pAd);
    return STATUS_OK;
}

// --- carriers and tones --------------------------------------------------------------------------------------------
static Status set_continuous_tx_enabled(VSMP_ADAPTER *pAd, u8 band, u32 tx_mode, bool start)
{
    ATE_BAND_INFO *info = find_ate_band(pAd, band);
    if (!info || (start && ate_check_start_allowed(pAd, band, ATE_START_CARRIER) != STATUS_OK))
        return STATUS_FAIL;
    u8 bw = info->BW;
    if (start) // set before the command: if the firmware's answer is lost, the carrier may have started all the same
        info->Mode |= ATE_MODE_BIT_TXCONT;
    if (start && bw == BW_8080)
        bw = BW_160;
    else if (start && bw == BW_5)
        bw = BW_10;
    const Status status = QlCmdTxContinous(pAd, {.Start = start,
                                                 .PhyMode = info->TxMode,
                                                 .Bw = bw,
                                                 .PriCh = info->ControlChannel,
                                                 .CentralCh = info->Channel,
                                                 .Mcs = info->Mcs,
                                                 .WfSel = u8(info->TxAntennaSel),
                                                 .TxfdMode = u8(tx_mode),
                                                 .Band = band});
    if (status == STATUS_OK && !start)
        info->Mode &= ~ATE_MODE_BIT_TXCONT;
    if (status != STATUS_OK && start)
        // If this stop fails, the end of the test tries to stop the carrier again.
        ignore_failure(set_continuous_tx_enabled(pAd, band, tx_mode, false));
    return status;
}

Status QL_ATEStartContinousTx(VSMP_ADAPTER *pAd, u32 tx_mode, u8 band)
{
    return set_continuous_tx_enabled(pAd, band, tx_mode, true);
}

Status QL_ATEStopContinousTx(VSMP_ADAPTER *pAd, u32 tx_mode, u8 band)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    return set_continuous_tx_enabled(pAd, band, tx_mode, false);
}

Status QL_ATEDBDCTxTone(VSMP_ADAPTER *pAd, const TX_TONE_CFG &tone)
{
    ATE_BAND_INFO *info = find_ate_band(pAd, s32(tone.Band));
    if (!info || (tone.Start && ate_check_start_allowed(pAd, s32(tone.Band), ATE_START_CARRIER) != STATUS_OK))
        return STATUS_FAIL;
    if (tone.Start) // set before the command: if the firmware's answer is lost, the tone may have started all the same
        info->ToneRuns = TRUE;
    const Status status = QlCmdTxTone(pAd, tone);
    if (status == STATUS_OK)
        info->ToneRuns = tone.Start;
    else if (tone.Start)
        // If this stop fails, the end of the test tries to stop the tone again.
        ignore_failure(QL_ATEDBDCTxTone(pAd, {.Band = tone.Band}));
    return status;
}

Status QL_ATESetDBDCTxTonePower(VSMP_ADAPTER *pAd, s32 pwr1, s32 pwr2, u8 ant, u8 band)
{
    constexpr u32 first = 7, second = 8;
    LOG(LOG_BF, LOG_TRACE, "%s, pwr1:%d, pwr2:%d, AntIdx:%d, band_idx:%d\n", __func__, pwr1, pwr2, ant, band);
    const Status status = QlCmdTxTonePower(pAd, first, u8(pwr1), ant, band);
    return status != STATUS_OK ? status : QlCmdTxTonePower(pAd, second, u8(pwr2), ant, band);
}

void QL_ATEStartTxTone(VSMP_ADAPTER *, u32) { LOG(LOG_BF, LOG_TRACE, "%s\n", __func__); }
void QL_ATEStopTxTone(VSMP_ADAPTER *) { LOG(LOG_BF, LOG_TRACE, "%s\n", __func__); }
void QL_ATESetTxTonePower(VSMP_ADAPTER *, s32 pwr1, s32 pwr2)
{
    LOG(LOG_BF, LOG_TRACE, "%s, pwr1:%d, pwr2:%d\n", __func__, pwr1, pwr2);
}

// --- received power ------------------------------------------------------------------------------------------------
s32 QlATERSSIOffset(VSMP_ADAPTER *pAd, s32 rssi, u32 path, u32 channel_band)
{
    // Offset of the corrections in the EEPROM image: one byte for each path, first for 2.4 GHz and then for 5 GHz.
    constexpr u16 eeprom_rssi_offset = 304;
    constexpr u8 valid = 0x80, none = 0xFF, adds = 0x40;
    if (channel_band > 1 || path > 3)
        return rssi;
    const u16 at = u16(eeprom_rssi_offset + 4 * channel_band + path);
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, at & ~1, &word);
    const u8 byte = u8(at & 1 ? word >> 8 : word);
    if (byte < valid || byte == none)
        return rssi;
    return byte & adds ? rssi + (byte & 0x3F) : rssi - (byte & 0x3F);
}
