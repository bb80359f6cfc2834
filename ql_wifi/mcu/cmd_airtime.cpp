#include "ql_wifi/mcu/cmd_airtime.h"

#include "ql_wifi/mcu/cmd_kinds.h"

// Describes a command with a record as payload. The answer is the same record, into which the firmware has written its
// results.
template <Wire Record>
static constexpr FwOp airtime_record_op(u8 ext, RspHandler rsp)
{
    return {.ext = ext, .flags = FW_SET, .expect = sizeof(Record), .rsp = rsp};
}

template <Wire Record>
static Status send_airtime_record(VSMP_ADAPTER *pAd, const char *name, const FwOp &op, const Record *record,
                                  Record *answer)
{
    LOG(LOG_ANY, LOG_INFO, "%s:struct size %u", name, sizeof(Record));
    return send_cmd(pAd, name, op, *record, answer);
}

// --- stations and groups ----------------------------------------------------------------------------------------

template <Wire Record>
static bool copy_airtime_reply(const char *name, CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, sizeof(Record)>(msg, reply))
        return false;
    const auto *answer = static_cast<const Record *>(msg->attr.rsp_buf);
    LOG(LOG_FW, LOG_INFO, "%s: u4CtrlFieldID = 0x%x, ExtCmd (0x%02x)", name, u32(answer->field),
        msg->attr.ext_cmd_type);
    LOG(LOG_FW, LOG_INFO, "%s: ucCtrlStatus = 0x%x", name, answer->status);
    return true;
}
static bool QlCmdSetVoWDRRCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return copy_airtime_reply<VOW_DRR_CTRL_T>(__func__, msg, reply);
}
static bool QlCmdSetVoWGroupCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    return copy_airtime_reply<VOW_GROUP_CTRL_T>(__func__, msg, reply);
}

// Sends an airtime setting. Also fails if the firmware answers that it has not applied the setting.
template <Wire Record>
static Status set_airtime_values(VSMP_ADAPTER *pAd, const char *name, FwOp op, const Record *record)
{
    constexpr u8 carried_out = 1;
    op.result = nullptr;
    Record answer;
    Status ret = send_airtime_record(pAd, name, op, record, &answer);
    if (ret == STATUS_OK && answer.status != carried_out)
        ret = STATUS_FAIL;
    LOG(LOG_FW, LOG_INFO, "%s:(ret = %d)", name, ret);
    return ret;
}

Status QlCmdSetVoWDRRCtrl(VSMP_ADAPTER *pAd, const VOW_DRR_CTRL_T *record)
{
    return set_airtime_values(
        pAd, __func__, airtime_record_op<VOW_DRR_CTRL_T>(EXT_CMD_ID_VOW_DRR_CTRL, QlCmdSetVoWDRRCtrlRsp), record);
}

Status QlCmdSetVoWGroupCtrl(VSMP_ADAPTER *pAd, const VOW_GROUP_CTRL_T *record)
{
    return set_airtime_values(
        pAd, __func__, airtime_record_op<VOW_GROUP_CTRL_T>(EXT_CMD_ID_VOW_GROUP_CTRL, QlCmdSetVoWGroupCtrlRsp), record);
}

// --- features ---------------------------------------------------------------------------------------------------

struct VowFeature {
    const char *text;
    u8 index;
    u16 mask; // bits of the feature in VOW_FEATURE_CTRL_T::value[index]
};
static constexpr VowFeature kVowFeatures[] = {
    {"%s: u2Bss_0_to_16_CtrlValue = 0x%0x", 0, 0xFFFF},
    {"%s: u2RefillPerildValue = 0x%0x", 1, 0x0007},
    {"%s: u2Dbdc1SearchRuleValue = 0x%0x", 1, 0x0010},
    {"%s: u2Dbdc0SearchRuleValue = 0x%0x", 1, 0x0020},
    {"%s: u2EnTxopNoChangeBssValue = 0x%0x", 1, 0x1000},
    {"%s: u2AirTimeFairnessValue = 0x%0x", 1, 0x2000},
    {"%s: u2EnbwrefillValue = 0x%0x", 1, 0x4000},
    {"%s: u2EnbwCtrlValue = 0x%0x", 1, 0x8000},
    {"%s: u2BssCheckTimeToken_0_to_16_CtrlValue = 0x%0x", 2, 0xFFFF},
    {"%s: u2BssCheckLengthToken_0_to_16_CtrlValue = 0x%0x", 4, 0xFFFF},
};

static bool QlCmdSetVoWFeatureCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<0, sizeof(VOW_FEATURE_CTRL_T)>(msg, reply))
        return false;
    const auto *answer = static_cast<const VOW_FEATURE_CTRL_T *>(msg->attr.rsp_buf);
    LOG(LOG_FW, LOG_INFO, "%s: ExtCmd = 0x%x", __func__, msg->attr.ext_cmd_type);
    for (const VowFeature &row : kVowFeatures) {
        const u16 lowest = row.mask & -row.mask;
        if (answer->mask[row.index] & lowest)
            LOG(LOG_FW, LOG_INFO, row.text, __func__, (answer->value[row.index] & row.mask) / lowest);
    }
    return true;
}

Status QlCmdSetVoWFeatureCtrl(VSMP_ADAPTER *pAd, const VOW_FEATURE_CTRL_T *record)
{
    constexpr FwOp op = airtime_record_op<VOW_FEATURE_CTRL_T>(EXT_CMD_ID_VOW_FEATURE_CTRL, QlCmdSetVoWFeatureCtrlRsp);
    VOW_FEATURE_CTRL_T answer;
    return send_airtime_record(pAd, __func__, op, record, &answer);
}

// --- airtime of received frames, estimator and bad-node detector ------------------------------------------------

template <Wire Record>
static void log_airtime_field(const char *name, const CMD_MSG *msg, const Record &answer)
{
    LOG(LOG_FW, LOG_INFO, "%s: u4CtrlFieldID = 0x%x, ExtCmd (0x%02x)", name, u16(answer.field), msg->attr.ext_cmd_type);
    LOG(LOG_FW, LOG_INFO, "%s: u4CtrlGetStatus = 0x%x", name, u32(answer.get_status));
    LOG(LOG_FW, LOG_INFO, "%s: u4CtrlSetStatus = 0x%x", name, u32(answer.set_status));
}

struct RxAirtimes { // format of VOW_RX_AT_CTRL_T::value in an answer whose `field` is TIMES (4)
    le32 non_wifi;
    u8 non_wifi_band, reserved5[3];
    le32 obss;
    u8 obss_band;
};

static bool QlCmdSetVoWRxAirtimeCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    enum : u16 { TIMES = 4, NON_WIFI = 1, OBSS = 2 };
    if (!copy_reply<0, sizeof(VOW_RX_AT_CTRL_T)>(msg, reply))
        return false;
    const auto &answer = *static_cast<const VOW_RX_AT_CTRL_T *>(msg->attr.rsp_buf);
    const auto &times = *wire_record_at<RxAirtimes>(answer.value);
    log_airtime_field(__func__, msg, answer);
    if (answer.field == TIMES && answer.sub_item == NON_WIFI)
        LOG(LOG_FW, LOG_INFO, "%s: Non Wi-Fi for band%d = 0x%x", __func__, times.non_wifi_band, u32(times.non_wifi));
    if (answer.field == TIMES && answer.sub_item == OBSS)
        LOG(LOG_FW, LOG_INFO, "%s: OBSS for band%d = 0x%x", __func__, times.obss_band, u32(times.obss));
    return true;
}
static constexpr FwOp kRxAirtime =
    airtime_record_op<VOW_RX_AT_CTRL_T>(EXT_CMD_ID_VOW_RX_AIRTIME_CTRL, QlCmdSetVoWRxAirtimeCtrlRsp);

Status QlCmdSetVoWRxAirtimeCtrl(VSMP_ADAPTER *pAd, const VOW_RX_AT_CTRL_T *record)
{
    VOW_RX_AT_CTRL_T answer;
    return send_airtime_record(pAd, __func__, kRxAirtime, record, &answer);
}

Status QlCmdGetVoWRxAirtimeCtrl(VSMP_ADAPTER *pAd, VOW_RX_AT_CTRL_T *record)
{
    return send_airtime_record(pAd, __func__, kRxAirtime, record, record);
}

static bool QlCmdSetVoWModuleCtrlRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *answer = wire_record_at<VOW_MODULE_CTRL_T>(reply);
    if (answer)
        log_airtime_field(__func__, msg, *answer);
    return answer != nullptr;
}

Status QlCmdSetVoWModuleCtrl(VSMP_ADAPTER *pAd, const VOW_MODULE_CTRL_T *record)
{
    constexpr FwOp op = airtime_record_op<VOW_MODULE_CTRL_T>(EXT_CMD_ID_VOW_MODULE_CTRL, QlCmdSetVoWModuleCtrlRsp);
    VOW_MODULE_CTRL_T answer;
    return send_airtime_record(pAd, __func__, op, record, &answer);
}

Status QlCmdSetVoWCounterCtrl(VSMP_ADAPTER *pAd, u8 command, u8 value)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_VOW_COUNTER_CTRL, .flags = CMD_FLAG_SET | CMD_FLAG_RESERVED_02};
    LOG(LOG_ANY, LOG_TRACE, "%s: cmd = %d, val = %d)", __func__, command, value);
    return send_cmd(pAd, __func__, op, std::array<u8, 2>{command, value});
}

// --- early packet drop (RED) and CPS ----------------------------------------------------------------------------

static Status send_value_to_processor(VSMP_ADAPTER *pAd, const char *name, u8 ext, u16 mcu_dest, u32 value)
{
    if (mcu_dest != MCU_DEST_N9 && mcu_dest != MCU_DEST_CR4) {
        LOG(LOG_FW, LOG_ERROR, "%s: no processor %d", name, mcu_dest);
        return STATUS_NO_RESOURCE;
    }
    return send_cmd(pAd, name, fw_send_only_op(ext, mcu_dest), le32(value));
}

Status QlCmdSetRedEnable(VSMP_ADAPTER *pAd, u16 mcu_dest, u32 enable)
{
    return send_value_to_processor(pAd, __func__, EXT_CMD_ID_RED_ENABLE, mcu_dest, enable);
}
Status QlCmdSetRedShowSta(VSMP_ADAPTER *pAd, u16 mcu_dest, u32 wcid)
{
    return send_value_to_processor(pAd, __func__, EXT_CMD_ID_RED_SHOW_STA, mcu_dest, wcid);
}
Status QlCmdSetRedTargetDelay(VSMP_ADAPTER *pAd, u16 mcu_dest, u32 delay)
{
    return send_value_to_processor(pAd, __func__, EXT_CMD_ID_RED_TARGET_DELAY, mcu_dest, delay);
}
Status QlCmdSetCPSEnable(VSMP_ADAPTER *pAd, u16 mcu_dest, u32 mode)
{
    return send_value_to_processor(pAd, __func__, EXT_CMD_ID_CPS_ENABLE, mcu_dest, mode);
}
