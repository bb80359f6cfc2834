#include "ql_wifi/mcu/cmd_tx_power.h"

#include "ql_wifi/hw_ctrl/radio/power_tables.h"
#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/ate.h"

enum : u8 { // first byte of an EXT_CMD_ID_TX_POWER_FEATURE_CTRL command; CmdTxBfTxPwrBackOff() sends the value 3
    TX_POWER_ACTION_SKU_CTRL = 0,
    TX_POWER_ACTION_PERCENTAGE_CTRL = 1,
    TX_POWER_ACTION_BF_BACKOFF_CTRL = 2,
    TX_POWER_ACTION_UPPER_BOUND_CTRL = 4,
    TX_POWER_ACTION_RF_TXANT_CTRL = 5,
    TX_POWER_ACTION_ATEMODE_CTRL = 6,
    TX_POWER_ACTION_SHOW_INFO = 7,
    TX_POWER_ACTION_TPC_FEATURE_CTRL = 8,
    TX_POWER_ACTION_MU_POWER_CTRL = 9,
    TX_POWER_ACTION_BF_NDPA_TXD_CTRL = 10,
    TX_POWER_ACTION_TSSI = 11, // the second byte of this command is TSSI_*
    TX_POWER_ACTION_TEMPERATURE_CTRL = 12,
};
enum : u8 { TSSI_EPA_CHECK = 0, TSSI_TRACKING = 1, TSSI_FCBW = 2, TSSI_BACKUP = 3, TSSI_CONFIGURE = 4 };

static constexpr FwOp kFeature = fw_send_only_op(EXT_CMD_ID_TX_POWER_FEATURE_CTRL);

// Payloads of 4 and 8 bytes: the action (TX_POWER_ACTION_*), then its arguments.
using PowerAction = std::array<u8, 4>;
using LongPowerAction = std::array<u8, 8>;

Status QlCmdTxPowerSKUCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgTxPowerSKUEn: %d, BandIdx: %d", __func__, enable, band);
    const Status status = send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_SKU_CTRL, enable, band});
    // This command applies the legal power limits. If it can't be sent while a network interface is being opened, the
    // open fails. The firmware does not answer this command, so the driver does not notice a refusal.
    if (enable && status != STATUS_OK)
        pAd->FwOpen.HasFailed = pAd->FwOpen.Depth != 0;
    return status;
}

Status QlCmdTxPowerPercentCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgTxPowerPercentEn: %d, BandIdx: %d", __func__, enable, band);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_PERCENTAGE_CTRL, enable, band});
}

Status QlCmdTxBfBackoffCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgTxBFBackoffEn: %d, BandIdx: %d", __func__, enable, band);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_BF_BACKOFF_CTRL, enable, band});
}

Status QlCmdTxPwrUppBoundCtrl(VSMP_ADAPTER *pAd, u8 control)
{
    LOG(LOG_FW, LOG_TRACE, "%s: PwrUppBoundCtrl = %d", __func__, control);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_UPPER_BOUND_CTRL, control});
}

Status QlCmdTxPwrRfTxAntCtrl(VSMP_ADAPTER *pAd, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3)
{
    LOG(LOG_FW, LOG_TRACE, "%s: TxAntCtrlEn = %d ", __func__, enable);
    LOG(LOG_FW, LOG_TRACE, "%s: WIFI_En[0:1:2:3] = %d:%d:%d:%d ", __func__, wf0, wf1, wf2, wf3);
    return send_cmd(pAd, __func__, kFeature,
                    LongPowerAction{TX_POWER_ACTION_RF_TXANT_CTRL, enable, wf0, wf1, wf2, wf3});
}

Status QlCmdATEModeCtrl(VSMP_ADAPTER *pAd, u8 mode)
{
    LOG(LOG_FW, LOG_TRACE, "%s: ATEMode = %d", __func__, mode);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_ATEMODE_CTRL, mode});
}

Status QlCmdTxPwrShowInfo(VSMP_ADAPTER *pAd, u8 enable)
{
    LOG(LOG_FW, LOG_TRACE, "%s: TxPowerInfoEn = %d ", __func__, enable);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_SHOW_INFO, enable});
}

Status QlCmdTpcFeatureCtrl(VSMP_ADAPTER *pAd, s8 power, u8 band, u8 central_channel)
{
    constexpr Status no_channel = Status(2);
    if (central_channel == 0) {
        LOG(LOG_FW, LOG_ERROR, "(X) invalid Channel setting");
        return no_channel;
    }
    const u8 channel_band = TxPowerGetChBand(band, central_channel);
    LOG(LOG_FW, LOG_TRACE, "%s: pwr=%d=0x%02X, BandIdx=%d, CentralChannel=%d, ChBand=%d", __func__, power, u8(power),
        band, central_channel, channel_band);
    return send_cmd(pAd, __func__, kFeature,
                    LongPowerAction{TX_POWER_ACTION_TPC_FEATURE_CTRL, u8(power), band, channel_band, central_channel});
}

Status QlCmdMUPowerCtrl(VSMP_ADAPTER *pAd, u8 force, u8 value, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s: MUPowerForce: %d, MUPowerCtrl: %d, BandIdx: %d ", __func__, force, value, band);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_MU_POWER_CTRL, force, value, band});
}

Status QlCmdBFNDPATxDCtrl(VSMP_ADAPTER *pAd, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset)
{
    LOG(LOG_FW, LOG_TRACE,
        "%s: fgNDPA_ManualMode: %d, ucNDPA_TxMode: %d, ucNDPA_Rate: %d, ucNDPA_BW: %d, ucNDPA_PowerOffset: %d ",
        __func__, manual, tx_mode, rate, bw, power_offset);
    return send_cmd(pAd, __func__, kFeature,
                    LongPowerAction{TX_POWER_ACTION_BF_NDPA_TXD_CTRL, manual, tx_mode, rate, bw, power_offset});
}

Status QlCmdTemperatureCtrl(VSMP_ADAPTER *pAd, u8 manual, s8 temperature)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgManualMode: %d ", __func__, manual);
    LOG(LOG_FW, LOG_TRACE, "%s: cTemperature: %d ", __func__, temperature);
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_TEMPERATURE_CTRL, manual, u8(temperature)});
}

// --- external power amplifiers and TSSI -------------------------------------------------------------------------

static Status set_tssi_feature_enabled(VSMP_ADAPTER *pAd, const char *name, u8 what, u8 enable)
{
    LOG(LOG_FW, LOG_TRACE, "%s: fgEnable: %d ", name, enable);
    return send_cmd(pAd, name, kFeature, PowerAction{TX_POWER_ACTION_TSSI, what, enable});
}

Status QlATETSSITracking(VSMP_ADAPTER *pAd, u8 enable)
{
    return set_tssi_feature_enabled(pAd, __func__, TSSI_TRACKING, enable);
}
Status QlATEFCBWCfg(VSMP_ADAPTER *pAd, u8 enable) { return set_tssi_feature_enabled(pAd, __func__, TSSI_FCBW, enable); }
Status QlTSSICompBackup(VSMP_ADAPTER *pAd, u8 enable)
{
    return set_tssi_feature_enabled(pAd, __func__, TSSI_BACKUP, enable);
}

Status QlEPAcheck(VSMP_ADAPTER *pAd)
{
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_TSSI, TSSI_EPA_CHECK});
}
Status QlTSSICompCfg(VSMP_ADAPTER *pAd)
{
    return send_cmd(pAd, __func__, kFeature, PowerAction{TX_POWER_ACTION_TSSI, TSSI_CONFIGURE});
}

// --- power of one channel, and the whole table ------------------------------------------------------------------

static bool QlCmdGetTxPowerRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, sizeof(TX_POWER_INFO)>(msg, reply))
        return false;
    const auto *info = static_cast<const TX_POWER_INFO *>(msg->attr.rsp_buf);
    LOG(LOG_FW, LOG_TRACE, "%s, Type:%d Addr:%x Power:%x Band: %d ", __func__, info->Type, info->Address, info->Power,
        info->Band);
    return true;
}

Status QlCmdGetTxPower(VSMP_ADAPTER *pAd, u8 type, u8 channel, u8 band, u8 channel_band, TX_POWER_INFO *info)
{
    constexpr FwOp op = fw_read_op(EXT_CMD_ID_GET_TX_POWER, sizeof(TX_POWER_INFO), QlCmdGetTxPowerRsp);
    LOG(LOG_FW, LOG_TRACE, "%s, Type:%d Channel:%x Band: %d ", __func__, type, channel, band);
    return send_cmd(pAd, __func__, op, std::array<u8, 8>{type, channel, band, channel_band}, info);
}

constexpr u32 POWER_TABLE_START = 52; // offset of the power table in the EEPROM image
struct PowerTable {
    u8 channel, band, channel_band, reserved3;
    u8 image[908];
};
WIRE_SIZE(PowerTable, 912);

Status QlCmdSetTxPowerCtrl(VSMP_ADAPTER *pAd, u8 antenna, u8 power, u8 channel, u8 band, u8 channel_band)
{
    FwOp op = fw_set_op(EXT_CMD_ID_SET_TX_POWER_CTRL);
    op.refusal = Refusal::Fails;
    CMD_MSG *msg = alloc_cmd(pAd, op, sizeof(PowerTable));
    // If there is no memory for the command, returns before the EEPROM image is changed.
    if (!msg)
        return send_built_cmd(pAd, __func__, op, msg);

    const u32 changed = QlATEGetTxPwrGroup(channel, channel_band, antenna);
    u8 *image = pAd->e2p_buffer + POWER_TABLE_START;
    const bool changes =
        ate_running(pAd) && changed >= POWER_TABLE_START && changed < POWER_TABLE_START + sizeof(PowerTable::image);
    const u8 before = pAd->e2p_buffer[changed];
    if (changes)
        pAd->e2p_buffer[changed] = power;
    for (u32 i = 0; i < sizeof(PowerTable::image); i++)
        LOG(LOG_BF, LOG_INFO, "[0x%x]%x ", POWER_TABLE_START + i, image[i]);
    append_to_cmd(msg, std::array<u8, offsetof(PowerTable, image)>{channel, band, channel_band});
    append_to_cmd(msg, std::span<const u8>(image, sizeof(PowerTable::image)));
    const Status status = send_built_cmd(pAd, __func__, op, msg);
    if (status != STATUS_OK && changes)
        pAd->e2p_buffer[changed] = before;
    return status;
}
