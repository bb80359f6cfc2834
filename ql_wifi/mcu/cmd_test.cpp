#include "ql_wifi/mcu/cmd_test.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

// --- the command for all functions ------------------------------------------------------------------------------

Status QlCmdATETest(VSMP_ADAPTER *pAd, const CMD_ATE_TEST &test)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_ATE_TEST, .flags = FW_SEND_ONLY, .category = LOG_BF};
    LOG(LOG_BF, LOG_TRACE, "%s:struct size %lu", __func__, sizeof test);
    return send_cmd(pAd, __func__, op, test);
}

template <Wire Param>
static CMD_ATE_TEST make_ate_test_cmd(const VSMP_ADAPTER *pAd, u8 number, const Param &param)
{
    static_assert(sizeof(Param) <= sizeof(CMD_ATE_TEST::param));
    CMD_ATE_TEST test{.testing = ate_running(pAd), .function = number};
    os_move_mem(test.param, &param, sizeof param);
    return test;
}

static constexpr FwOp ate_query_op(RspHandler rsp)
{
    return {.ext = EXT_CMD_ID_ATE_TEST, .flags = FW_READ, .expect = 8, .rsp = rsp, .category = LOG_BF};
}

// --- features that can be switched on and off -------------------------------------------------------------------

Status QlCmdCfgOnOff(VSMP_ADAPTER *pAd, u8 type, u32 enable, u8 band)
{
    constexpr u8 functions[] = {ATE_TSSI,       ATE_DPD,        ATE_CFG_7,         ATE_TEMP_COMP, ATE_CFG_20,
                                ATE_TXPWR_CTRL, ATE_SINGLE_SKU, ATE_POWER_PERCENT, ATE_BF_BACKOFF};
    LOG(LOG_FW, LOG_TRACE, "%s, Type:%d Enable:%d Band:%d ", __func__, type, enable, band);
    const u8 number = type < std::size(functions) ? functions[type] : u8(ATE_NONE);
    if (number == ATE_TXPWR_CTRL)
        return QlCmdATETest(pAd, make_ate_test_cmd(pAd, number, le32(enable)));
    return QlCmdATETest(pAd, make_ate_test_cmd(pAd, number, std::array<u8, 2>{u8(enable), band}));
}

struct CfgState {
    u8 item, reserved1[3];
    u8 enable, band, reserved6[2];
};
WIRE_SIZE(CfgState, 8);

static bool QlCmdGetCfgStatRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    constexpr struct {
        u8 item;
        const char *text;
    } rows[] = {{ATE_GET_TSSI, "%s, TSSI Enable:%d Band:%d"},
                {ATE_GET_DPD, "%s, DPD Enable:%d Band:%d"},
                {ATE_GET_THERMAL, "%s, THER Enable:%d "}};
    const auto *state = wire_record_at<CfgState>(reply);
    for (const auto &row : rows) {
        if (!state || state->item != row.item)
            continue;
        LOG(LOG_FW, LOG_TRACE, row.text, __func__, state->enable, state->band);
        return copy_reply_part(msg, reply, offsetof(CfgState, enable), 1);
    }
    return false;
}

Status QlCmdGetCfgOnOff(VSMP_ADAPTER *pAd, u8 type, u32 band, u8 *enable)
{
    constexpr u8 functions[] = {ATE_GET_TSSI, ATE_GET_DPD, ATE_GET_22, ATE_GET_THERMAL};
    const u8 number = type < std::size(functions) ? functions[type] : u8(ATE_NONE);
    return send_cmd(pAd, __func__, ate_query_op(QlCmdGetCfgStatRsp), make_ate_test_cmd(pAd, number, le32(band)),
                    enable);
}

// --- single functions of the test mode --------------------------------------------------------------------------

struct RxFilterLen {
    u8 enable, band, reserved2[2];
    le32 length;
};

Status QlCmdRxFilterPktLen(VSMP_ADAPTER *pAd, u8 enable, u8 band, u32 length)
{
    LOG(LOG_FW, LOG_TRACE, "%s, Enable:%d Band:%d RxPktLen:%d", __func__, enable, band, length);
    return QlCmdATETest(
        pAd, make_ate_test_cmd(pAd, ATE_RX_FILTER_LEN, RxFilterLen{.enable = enable, .band = band, .length = length}));
}

Status QlCmdSetFreqOffset(VSMP_ADAPTER *pAd, u32 offset)
{
    LOG(LOG_FW, LOG_TRACE, "%s, FreqOffset:%d", __func__, offset);
    return QlCmdATETest(pAd, make_ate_test_cmd(pAd, ATE_SET_FREQ_OFFSET, le32(offset)));
}

static bool QlCmdGetFreqOffsetRsp(CMD_MSG *msg, std::span<const u8> reply)
{
    if (!copy_reply<4, 4>(msg, reply))
        return false;
    LOG(LOG_FW, LOG_TRACE, "%s, FreqOffset:%d", __func__, u32(*wire_record_at<le32>(reply, 4)));
    return true;
}

Status QlCmdGetFreqOffset(VSMP_ADAPTER *pAd, u32 *offset)
{
    return send_cmd(pAd, __func__, ate_query_op(QlCmdGetFreqOffsetRsp),
                    make_ate_test_cmd(pAd, ATE_GET_FREQ_OFFSET, le32(0)), offset);
}

Status QlCmdSetRxvIndex(VSMP_ADAPTER *pAd, u8 group1, u8 group2, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s, Group_1:%d Group_2:%d Band:%d", __func__, group1, group2, band);
    return QlCmdATETest(pAd, make_ate_test_cmd(pAd, ATE_RXV_INDEX, std::array<u8, 3>{group1, group2, band}));
}

Status QlCmdSetFAGCPath(VSMP_ADAPTER *pAd, u8 path, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s, Path:%d Band:%d", __func__, path, band);
    return QlCmdATETest(pAd, make_ate_test_cmd(pAd, ATE_FAGC_PATH, std::array<u8, 2>{path, band}));
}

Status QlCmdSetPhyCounter(VSMP_ADAPTER *pAd, u8 control, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s, Control:%d", __func__, control);
    CMD_ATE_TEST test = make_ate_test_cmd(pAd, ATE_PHY_COUNTER, std::array<u8, 2>{control, band});
    test.testing = 1;
    return QlCmdATETest(pAd, test);
}

Status QlCmdSetAntennaPort(VSMP_ADAPTER *pAd, u8 rf_mode_mask, u8 rf_port_mask, u8 ant_port_mask)
{
    LOG(LOG_FW, LOG_TRACE, "%s, RfModeMask:%d RfPortMask:%d AntPortMask:%d", __func__, rf_mode_mask, rf_port_mask,
        ant_port_mask);
    return QlCmdATETest(
        pAd, make_ate_test_cmd(pAd, ATE_ANTENNA_PORT, std::array<u8, 3>{rf_mode_mask, rf_port_mask, ant_port_mask}));
}

struct TestSlotTime {
    u8 slot, sifs, rifs, reserved3;
    le16 eifs;
    u8 band;
};

Status QlCmdATESetSlotTime(VSMP_ADAPTER *pAd, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band)
{
    return QlCmdATETest(
        pAd, make_ate_test_cmd(pAd, ATE_SLOT_TIME,
                               TestSlotTime{.slot = slot, .sifs = sifs, .rifs = rifs, .eifs = eifs, .band = band}));
}

Status QlCmdATESetPowerDropLevel(VSMP_ADAPTER *pAd, u8 level, u8 band)
{
    return QlCmdATETest(pAd, make_ate_test_cmd(pAd, ATE_POWER_DROP, std::array<u8, 2>{level, band}));
}

Status QlCmdClockSwitchDisable(VSMP_ADAPTER *pAd, u8 disable)
{
    constexpr FwOp op{.ext = EXT_CMD_ID_CLOCK_SWITCH_DISABLE, .flags = CMD_FLAG_NEED_RSP, .category = LOG_BF};
    return send_cmd(pAd, __func__, op, std::array<u8, 4>{disable});
}
