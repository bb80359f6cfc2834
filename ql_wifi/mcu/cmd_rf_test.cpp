#include "ql_wifi/mcu/cmd_rf_test.h"

#include "ql_wifi/mcu/cmd_kinds.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate_cal.h"

enum : u32 { // RF_TEST_FUNC::FuncIndex
    RF_TX_TONE_START = 3,
    RF_TX_TONE_STOP = 4,
    RF_TX_CONTINUOUS_START = 5,
    RF_TX_CONTINUOUS_STOP = 6,
    RF_CAL_DUMP = 9,
    RF_RDD_TEST = 10,
    RF_ICAP_PARAM = 11,
    RF_ICAP_RESULT = 12,
    RF_ADC = 13,
    RF_RX_GAIN = 14,
    RF_TTG = 15,
    RF_TTG_ON_OFF = 16,
};

enum : u8 { RF_SWITCH_MODE = 0, RF_FUNCTION = 1 }; // values of RF_TEST_CMD::action

struct RF_TEST_CMD {
    u8 action, icap_len, reserved2[2];
    RF_TEST_FUNC func; // if `action` is RF_SWITCH_MODE, FuncIndex is the new mode
};
WIRE_SIZE(RF_TEST_CMD, 52);

constexpr u16 RF_RSP_LEN = 8;

// --- the command for all tests ----------------------------------------------------------------------------------

// Passes the answer to an RF test command to the driver's test mode, even if another part of the driver sent the
// command. If the answer contains the result of a capture, also copies this result to the sender's buffer.
static bool QlCmdATERFTestResp(CMD_MSG *msg, std::span<const u8> reply)
{
    constexpr u32 addresses_at = 8, addresses_end = 32;
    const auto *func_idx = wire_record_at<le32>(reply);
    if (!func_idx)
        return false;
    if (*func_idx == RF_ICAP_RESULT && msg->attr.rsp_buf && msg->attr.rsp_buf_len >= addresses_end &&
        reply.size() >= addresses_end) {
        os_move_mem(static_cast<u8 *>(msg->attr.rsp_buf) + addresses_at, reply.data() + addresses_at,
                    addresses_end - addresses_at);
        LOG(LOG_FW, LOG_TRACE, "%s, GET_CAP_WIFI_SPECTRUM", __func__);
    }
    QL_ATERFTestCB(msg->pAd, reply.data(), u32(reply.size()));
    return true;
}

static Status QlCmdRfTest(VSMP_ADAPTER *pAd, RF_TEST_CMD cmd, u16 rsp_len = RF_RSP_LEN)
{
    const FwOp op{
        .ext = EXT_CMD_ID_RF_TEST, .flags = FW_SET, .expect = rsp_len, .rsp = QlCmdATERFTestResp, .wait_ms = 5000};
    LOG(LOG_FW, LOG_TRACE, "%s: Action = %d", __func__, cmd.action);
    return send_cmd(pAd, __func__, op, cmd);
}

Status QlCmdRfTestSwitchMode(VSMP_ADAPTER *pAd, u32 mode, u8 icap_len, u16 rsp_len)
{
    constexpr u32 capture_mode = 3;
    return QlCmdRfTest(
        pAd,
        {.action = RF_SWITCH_MODE, .icap_len = mode == capture_mode ? icap_len : u8(0), .func = {.FuncIndex = mode}},
        rsp_len);
}

Status QlCmdRfTestFunction(VSMP_ADAPTER *pAd, RF_TEST_FUNC func, u16 rsp_len)
{
    constexpr u8 icap_len = 120;
    return QlCmdRfTest(pAd, {.action = RF_FUNCTION, .icap_len = icap_len, .func = func}, rsp_len);
}

template <Wire Data>
static RF_TEST_FUNC make_rf_test_request(u32 func_idx, const Data &data)
{
    static_assert(sizeof(Data) <= sizeof(RF_TEST_FUNC::data));
    RF_TEST_FUNC func{.FuncIndex = func_idx};
    os_move_mem(func.data, &data, sizeof data);
    return func;
}

// --- transmission -----------------------------------------------------------------------------------------------

struct TxTone {
    u8 ant, type, freq, band_idx;
    le32 dc_offset_i, dc_offset_q, band;
};

Status QlCmdTxTone(VSMP_ADAPTER *pAd, const TX_TONE_CFG &tone)
{
    LOG(LOG_FW, LOG_TRACE, "%s, Control:%d, AntIndex:%d, ToneType:%d, ToneFreq:%d", __func__, tone.Start, tone.AntIndex,
        tone.ToneType, tone.ToneFreq);
    LOG(LOG_FW, LOG_TRACE, "BandIdx:%d, DcOffset_I:%d, DcOffset_Q:%d, Band:%d", tone.BandIdx, tone.DcOffset_I,
        tone.DcOffset_Q, tone.Band);
    if (!tone.Start)
        return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_TX_TONE_STOP, le32(tone.Band)), RF_RSP_LEN);
    const TxTone data{.ant = tone.AntIndex,
                      .type = tone.ToneType,
                      .freq = tone.ToneFreq,
                      .band_idx = tone.BandIdx,
                      .dc_offset_i = tone.DcOffset_I,
                      .dc_offset_q = tone.DcOffset_Q,
                      .band = tone.Band};
    return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_TX_TONE_START, data), RF_RSP_LEN);
}

Status QlCmdTxTonePower(VSMP_ADAPTER *pAd, u32 func_idx, u8 power, u8 antenna, u8 band)
{
    LOG(LOG_FW, LOG_TRACE, "%s, type:%d, dec:%d, TxAntennaSel: %d", __func__, func_idx, power, antenna);
    const u8 ant = antenna >= 5 ? antenna - 1 : antenna;
    return QlCmdRfTestFunction(pAd, make_rf_test_request(func_idx, std::array<u8, 3>{ant, power, band}), RF_RSP_LEN);
}

// Returns the firmware's code for a PHY mode and rate. An unknown mode, or an unknown CCK or OFDM rate, counts as rate
// 0.
static u16 rf_test_rate_code(u8 phy_mode, u8 mcs)
{
    constexpr u8 cck[] = {0, 1, 2, 3, 0, 0, 0, 0, 0, 5, 6, 7}, ofdm[] = {11, 15, 10, 14, 9, 13, 8, 12};
    u8 rate = 0;
    if (phy_mode == MODE_CCK)
        rate = mcs < std::size(cck) ? cck[mcs] : 0;
    else if (phy_mode == MODE_OFDM)
        rate = mcs < std::size(ofdm) ? ofdm[mcs] : 0;
    else if (phy_mode <= MODE_VHT)
        rate = mcs;
    return u16(phy_mode << 6 | rate);
}

struct TxContinuous {
    u8 control_channel, central_channel, bw, wf_sel;
    le16 rate;
    u8 band, txfd_mode;
};

Status QlCmdTxContinous(VSMP_ADAPTER *pAd, const TX_CONTINUOUS_CFG &tx)
{
    LOG(LOG_FW, LOG_TRACE, "%s, mode:0x%x, bw:0x%x, prich(Control CH):0x%x, mcs:0x%x", __func__, tx.PhyMode, tx.Bw,
        tx.PriCh, tx.Mcs);
    LOG(LOG_FW, LOG_TRACE, "wfsel:0x%x, TxfdMode:0x%x, Band:0x%xon/off:0x%x", tx.WfSel, tx.TxfdMode, tx.Band, tx.Start);
    if (!tx.Start)
        return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_TX_CONTINUOUS_STOP, le32(tx.Band)), RF_RSP_LEN);
    const TxContinuous data{.control_channel = tx.PriCh,
                            .central_channel = tx.CentralCh,
                            .bw = tx.Bw,
                            .wf_sel = tx.WfSel,
                            .rate = rf_test_rate_code(tx.PhyMode, tx.Mcs),
                            .band = u8(tx.Band),
                            .txfd_mode = tx.TxfdMode};
    return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_TX_CONTINUOUS_START, data), RF_RSP_LEN);
}

struct OldTxContinuous {
    u8 central_channel, control_channel, reserved2, wf_sel;
    le16 rate;
};

static FwOp rf_test_op_with_default_wait()
{
    FwOp op = fw_set_op(EXT_CMD_ID_RF_TEST);
    op.result = FW_RESULT_RET;
    return op;
}

Status CmdTxContinous(VSMP_ADAPTER *pAd, u8 phy_mode, u8 bw, u8 control_channel, u8 mcs, u8 wf_sel, u8 start)
{
    const bool wide = bw == BW_40 || bw == BW_80;
    const OldTxContinuous data{.central_channel = u8(control_channel + (wide ? 2 : 0)),
                               .control_channel = control_channel,
                               .wf_sel = wf_sel,
                               .rate = rf_test_rate_code(phy_mode, mcs)};
    const u32 func_idx = start ? RF_TX_CONTINUOUS_START : RF_TX_CONTINUOUS_STOP;
    return send_cmd(pAd, __func__, rf_test_op_with_default_wait(),
                    RF_TEST_CMD{.action = RF_FUNCTION, .func = make_rf_test_request(func_idx, data)});
}

Status CmdTxTonePower(VSMP_ADAPTER *pAd, u32 type, u8 antenna_sel, u8 decrement)
{
    const u8 ant = antenna_sel > 2 ? antenna_sel - 1 : antenna_sel;
    return send_cmd(
        pAd, __func__, rf_test_op_with_default_wait(),
        RF_TEST_CMD{.action = RF_FUNCTION, .func = make_rf_test_request(type, std::array<u8, 2>{ant, decrement})});
}

// --- calibration and detectors ----------------------------------------------------------------------------------

struct Calibration {
    le32 items;
    u8 band;
};

Status QlCmdDoCalibration(VSMP_ADAPTER *pAd, u32 func_idx, u32 items, u8 band)
{
    constexpr u16 everything_len = 112;
    LOG(LOG_FW, LOG_TRACE, "%s, func_idx:%x, func_data:%x, band_idx:%x", __func__, func_idx, items, band);
    return QlCmdRfTestFunction(pAd, make_rf_test_request(func_idx, Calibration{items, band}),
                               items == CALIBRATE_ALL ? everything_len : RF_RSP_LEN);
}

Status QlCmdSetCalDump(VSMP_ADAPTER *pAd, u32 enable)
{
    LOG(LOG_FW, LOG_TRACE, "%s, IsEnable = %d", __func__, enable);
    return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_CAL_DUMP, le32(enable)), RF_RSP_LEN);
}

Status QlCmdSetRDDTest(VSMP_ADAPTER *pAd, u32 start)
{
    LOG(LOG_FW, LOG_TRACE, "%s, IsStart:%d", __func__, start);
    return QlCmdRfTestFunction(pAd, make_rf_test_request(RF_RDD_TEST, le32(start)), RF_RSP_LEN);
}

Status QlCmdSetRDDTestExt(VSMP_ADAPTER *pAd, u32 detector, u32 input, u32 start)
{
    LOG(LOG_FW, LOG_TRACE, "%s, rdd_num:%u, IsStart:%d", __func__, detector, start);
    if (pAd->ChipID != CHIP_ID_QL5290)
        return QlCmdSetRDDTest(pAd, start);
    return QlCmdRfTestFunction(
        pAd, make_rf_test_request(RF_RDD_TEST, std::array<u8, 3>{u8(start), u8(detector), u8(input)}), RF_RSP_LEN);
}

// --- capture of samples -----------------------------------------------------------------------------------------

struct IcapParam {
    le32 trigger, ring, event, node, len, stop_cycle, mac_event, addr_lsb, addr_msb, band;
    u8 bw;
};

RF_TEST_FUNC make_icap_request(u32 func_idx, const ICAP_PARAM &icap)
{
    LOG(LOG_CFG, LOG_TRACE,
        " prIcapInfo->fgTrigger = 0x%08x\n prIcapInfo->fgRingCapEn = 0x%08x\n prIcapInfo->u4TriggerEvent = 0x%08x\n"
        " prIcapInfo->u4CaptureNode = 0x%08x\n prIcapInfo->u4CaptureLen = 0x%08x\n"
        " prIcapInfo->u4CapStopCycle = 0x%08x\n prIcapInfo->ucBW = 0x%08x\n prIcapInfo->u4MACTriggerEvent = 0x%08x\n"
        " prIcapInfo->u4SourceAddressLSB = 0x%08x\n prIcapInfo->u4SourceAddressMSB = 0x%08x\n"
        " prIcapInfo->u4Band = 0x%08x\n",
        icap.Trigger, icap.RingCapEn, icap.TriggerEvent, icap.CaptureNode, icap.CaptureLen, icap.CapStopCycle, icap.BW,
        icap.MACTriggerEvent, icap.SourceAddrLSB, icap.SourceAddrMSB, icap.Band);
    return make_rf_test_request(func_idx, IcapParam{.trigger = icap.Trigger,
                                                    .ring = icap.RingCapEn,
                                                    .event = icap.TriggerEvent,
                                                    .node = icap.CaptureNode,
                                                    .len = icap.CaptureLen,
                                                    .stop_cycle = icap.CapStopCycle,
                                                    .mac_event = icap.MACTriggerEvent,
                                                    .addr_lsb = icap.SourceAddrLSB,
                                                    .addr_msb = icap.SourceAddrMSB,
                                                    .band = icap.Band,
                                                    .bw = icap.BW});
}

static Status send_icap_request(VSMP_ADAPTER *pAd, const char *name, const RF_TEST_FUNC &func)
{
    LOG(LOG_CFG, LOG_TRACE, "%s----------------->", name);
    const Status ret = QlCmdRfTest(pAd, {.action = RF_FUNCTION, .func = func});
    LOG(LOG_CFG, LOG_TRACE, "%s<-----------------", name);
    return ret;
}

Status QlCmdRfTestIcapParamSet(VSMP_ADAPTER *pAd, const ICAP_PARAM &icap)
{
    return send_icap_request(pAd, __func__, make_icap_request(RF_ICAP_PARAM, icap));
}

Status QlCmdRfTestIcapResultGet(VSMP_ADAPTER *pAd)
{
    return send_icap_request(pAd, __func__, RF_TEST_FUNC{.FuncIndex = RF_ICAP_RESULT});
}

// --- receiver tests ---------------------------------------------------------------------------------------------

#define CHECKING_LOG(tag)                                                                                              \
    "%s: " tag " Structure parser Checking Log \n"                                                                     \
    "\t\t\t\t--------------------------------------------------------------\n"

struct AdcTest {
    le32 channel_freq;
    u8 ant, bw, sx, band, run_type, f_type;
};

Status QlCmdRfTestSetADC(VSMP_ADAPTER *pAd, u32 channel_freq, u8 ant, u8 bw, u8 sx, u8 band, u8 run_type, u8 f_type)
{
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetADC>") "\t\t\t\tChannelFreq = %d \n\t\t\t\tAntIndex = %d \n\t\t\t\tBW = %d \n"
                                 "\t\t\t\tSX= %d \n\t\t\t\tDbdcIdx = %d \n\t\t\t\tRunType = %d \n"
                                 "\t\t\t\tFType = %d \n\n",
        __func__, channel_freq, ant, bw, sx, band, run_type, f_type);
    return QlCmdRfTest(
        pAd, {.action = RF_FUNCTION,
              .func = make_rf_test_request(RF_ADC, AdcTest{channel_freq, ant, bw, sx, band, run_type, f_type})});
}

Status QlCmdRfTestSetRxGain(VSMP_ADAPTER *pAd, u8 lpf_gain, u8 lna, u8 band, u8 ant)
{
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetRxGain>") "\t\t\t\tLPFG = %d \n\t\t\t\tLNA = %d \n\t\t\t\tDbdcIdx = %d \n"
                                    "\t\t\t\tAntIndex = %d \n\n",
        __func__, lpf_gain, lna, band, ant);
    return QlCmdRfTest(pAd, {.action = RF_FUNCTION,
                             .func = make_rf_test_request(RF_RX_GAIN, std::array<u8, 4>{lpf_gain, lna, band, ant})});
}

struct ToneGenerator {
    le32 channel_freq, tone_freq;
    u8 power_idx, band;
};

Status QlCmdRfTestSetTTG(VSMP_ADAPTER *pAd, u32 channel_freq, u32 tone_freq, u8 power_idx, u8 band)
{
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetTTG>") "\t\t\t\tChannelFreq = %d \n\t\t\t\tToneFreq = %d \n\t\t\t\tTTGPwrIdx = %d \n"
                                 "\t\t\t\tDbdcIdx = %d \n\n",
        __func__, channel_freq, tone_freq, power_idx, band);
    return QlCmdRfTest(pAd,
                       {.action = RF_FUNCTION,
                        .func = make_rf_test_request(RF_TTG, ToneGenerator{channel_freq, tone_freq, power_idx, band})});
}

Status QlCmdRfTestSetTTGOnOff(VSMP_ADAPTER *pAd, u8 enable, u8 band, u8 ant)
{
    LOG(LOG_CFG, LOG_TRACE,
        CHECKING_LOG("<SetTTGOnOff>") "\t\t\t\tTTGEnable = %d \n\t\t\t\tDbdcIdx = %d \n\t\t\t\tAntIndex = %d \n\n",
        __func__, enable, band, ant);
    return QlCmdRfTest(pAd, {.action = RF_FUNCTION,
                             .func = make_rf_test_request(RF_TTG_ON_OFF, std::array<u8, 3>{enable, band, ant})});
}
