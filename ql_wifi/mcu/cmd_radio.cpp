#include "ql_wifi/mcu/cmd_radio.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

// --- power ------------------------------------------------------------------------------------------------------

struct PmState {
    u8 number, state, addr[ADDR_LEN];
    u8 reserved8, value_a, reserved10[10];
    u8 band, reserved21[7];
    u8 value_b, reserved29[3];
};
WIRE_SIZE(PmState, 32);

Status QlCmdExtPmStateCtrl(VSMP_ADAPTER *pAd, PM_STATE_CFG cfg)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_PM_STATE_CTRL,
                      .flags = FW_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = CmdExtPmStateCtrlRsp,
                      .result = FW_RESULT_RET};
    PmState cmd{.number = cfg.PmNumber,
                .state = cfg.PmState,
                .value_a = cfg.ValueA,
                .band = cfg.DbdcIdx,
                .value_b = cfg.ValueB};
    os_move_mem(cmd.addr, cfg.Addr, ADDR_LEN);
    return send_cmd(pAd, __func__, op, cmd);
}

Status QlCmdExtPwrMgtBitWifi(VSMP_ADAPTER *pAd, u32 wlan_idx_and_bit)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_PWR_MGT_BIT_WIFI,
                      .flags = FW_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = CmdExtPmMgtBitRsp,
                      .result = FW_RESULT_RET};
    const u8 wlan_idx = u8(wlan_idx_and_bit), bit = u8(wlan_idx_and_bit >> 8);
    LOG(LOG_FW, LOG_TRACE, "%s:ucWlanIdx(%d), ucPwrMgtBit(%d)", __func__, wlan_idx, bit);
    return send_cmd(pAd, __func__, op, std::array<u8, 4>{wlan_idx, bit});
}

Status QlCmdExtGreenAPOnOffCtrl(VSMP_ADAPTER *pAd, u32 band_and_on)
{
    const u8 band = u8(band_and_on), on = u8(band_and_on >> 8) != 0;
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_GREENAP_CTRL), std::array<u8, 4>{band, on});
}

Status QlCmdWiFiRxDisable(VSMP_ADAPTER *pAd)
{
    constexpr u8 disable = 1;
    LOG(LOG_FW, LOG_INFO, "%s: WiFiRxDisable = %d", __func__, disable);
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_WIFI_RX_DISABLE), std::array<u8, 4>{disable});
}

static bool CmdWifiHifCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return log_ext_result(__func__, LOG_TRACE, reply) && copy_reply_part(msg, reply, 0, sizeof(ExtCmdResult));
}

Status QlCmdWifiHifCtrl(VSMP_ADAPTER *pAd, u8 band, u8 operation, le32 reply[2])
{
    constexpr FwOp op{.ext = EXT_CMD_ID_WIFI_HIF_CTRL,
                      .flags = FW_SET,
                      .expect = sizeof(ExtCmdResult),
                      .rsp = CmdWifiHifCtrlRsp,
                      .wants_generic_result = true};
    if (pAd->ChipID != CHIP_ID_QL5290)
        return STATUS_OK;
    return send_cmd(pAd, __func__, op, std::array<u8, 8>{operation, band}, std::span(reply, 2));
}

// --- temperature ------------------------------------------------------------------------------------------------

struct ThermalProtect {
    u8 high_en, high_th, low_en, low_th;
    le32 recheck_timer;
    u8 rf_off_en, rf_off_th;
    u8 type;
    u8 is_duty; // 1: the command sets only the duty cycles, and no temperatures
    u8 duty[4];
};
WIRE_SIZE(ThermalProtect, 16);

Status QlCmdThermalProtect(VSMP_ADAPTER *pAd, u8 high_en, s8 high_th, u8 low_en, s8 low_th, u32 recheck_timer,
                           u8 rf_off_en, s8 rf_off_th, u8 type)
{
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_THERMAL_PROTECT),
                    ThermalProtect{.high_en = high_en,
                                   .high_th = u8(high_th),
                                   .low_en = low_en,
                                   .low_th = u8(low_th),
                                   .recheck_timer = recheck_timer,
                                   .rf_off_en = rf_off_en,
                                   .rf_off_th = u8(rf_off_th),
                                   .type = type});
}

Status QlCmdThermalProtectAdmitDuty(VSMP_ADAPTER *pAd, u32 duty0, u32 duty1, u32 duty2, u32 duty3)
{
    return send_cmd(pAd, __func__, fw_set_op(EXT_CMD_ID_THERMAL_PROTECT),
                    ThermalProtect{.is_duty = 1, .duty = {u8(duty0), u8(duty1), u8(duty2), u8(duty3)}});
}

static bool QlCmdGetThermalSensorResultRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, 4>(msg, reply))
        return false;
    LOG(LOG_FW, LOG_INFO, "ThemalSensor = 0x%x", u32(*wire_record_at<le32>(reply)));
    return true;
}

Status QlCmdGetThermalSensorResult(VSMP_ADAPTER *pAd, u8 action, u32 *result)
{
    constexpr FwOp op = fw_read_op(EXT_CMD_ID_GET_THERMAL_SENSOR, 8, QlCmdGetThermalSensorResultRsp);
    LOG(LOG_FW, LOG_INFO, "%s: Action = %d", __func__, action);
    return send_cmd(pAd, __func__, op, std::array<u8, 4>{action}, result);
}

// --- detectors --------------------------------------------------------------------------------------------------

Status QlCmdRddCtrl(VSMP_ADAPTER *pAd, u8 control, u8 detector, u8 input)
{
    FwOp op = fw_set_op(EXT_CMD_ID_RDD_CTRL);
    op.result = nullptr;
    LOG(LOG_FW, LOG_TRACE, "[QlCmdRddCtrl] dispath CMD start");
    const Status ret = send_cmd(pAd, __func__, op, std::array<u8, 4>{control, detector, input});
    LOG(LOG_FW, LOG_TRACE, "[QlCmdRddCtrl] dispath CMD complete");
    LOG(LOG_FW, LOG_TRACE, "[QlCmdRddCtrl] ret = %d", ret);
    return ret;
}

Status QlCmdEDCCACtrl(VSMP_ADAPTER *pAd, u8 band, u8 on)
{
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_EDCCA_CTRL), std::array<u8, 4>{on, band});
}

// --- timing measurement -----------------------------------------------------------------------------------------

struct TmrCtrl {
    u8 reserved0, version, reserved2[2];
    u8 enable, is_responder, reserved6, band;
    le32 offset;
};
WIRE_SIZE(TmrCtrl, 12);

Status CmdExtSetTmrCR(VSMP_ADAPTER *pAd, u8 role, u8 band)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_TMR_CTRL, .flags = FW_SEND_ONLY, .result = FW_RESULT_RET};
    constexpr s32 responder_offset = -204;
    const bool is_responder = role == TMR_RESPONDER;
    return send_cmd(pAd, __func__, op,
                    TmrCtrl{.version = pAd->chipCap.TmrVer,
                            .enable = role != TMR_DISABLE,
                            .is_responder = is_responder,
                            .band = band,
                            .offset = u32(is_responder ? responder_offset : 0)});
}

Status QlCmdTmrCal(VSMP_ADAPTER *pAd, u8 mode, u8 is_5g, u8 setting, u8 value4, u8 value5)
{
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_TMR_CAL),
                    std::array<u8, 8>{mode, is_5g, setting, value4, value5});
}

Status QlCmdTOAECalCtrl(VSMP_ADAPTER *pAd, u8 control)
{
    return send_cmd(pAd, __func__, fw_send_only_op(EXT_CMD_ID_TOAE_CAL_CTRL), std::array<u8, 4>{control});
}
