// Commands 0x1000 to 0x120A and 0x1400 to 0x1402 of the factory tool: start and stop, channel and rate, counters,
// temperature.
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/cmd_radio.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_rx.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/qa_tool/qa_settings.h"

namespace {

// --- 0x1000: start and stop, antennas and power --------------------------------------------------------------------
int PQT_OpenAdapter(VSMP_ADAPTER *pAd, QaCall &)
{
    pAd->ATECtrl.ToolOpened = 1;
    ignore_failure(QL_ATEStart(pAd)); // the tool gets the error from its first command that needs a test
    return PQT_STATUS_OK;
}

int PQT_CloseAdapter(VSMP_ADAPTER *pAd, QaCall &)
{
    pAd->ATECtrl.ToolOpened = 0; // the test continues
    return PQT_STATUS_OK;
}

int PQT_StartTx(VSMP_ADAPTER *pAd, QaCall &qa)
{
    if (const Status refused = ate_check_start_allowed(pAd, qa.band, ATE_START_FRAMES); refused != STATUS_OK)
        return refused;
    ATE_CTRL &ate = pAd->ATECtrl;
    ATE_BAND_INFO &band = ate.Band[qa.band];
    band.TxCount = qa.read_word();
    band.TxLength = qa.read_halfword();
    ate.ToolTxStart = 1;
    const Status status = QL_ATEStartTx(pAd, qa.band);
    // ToolTxStart is always 1 here: only PQT_StopTx() clears it, and can't run now, because this command holds the RTNL
    // lock
    if (status == STATUS_OK && ate.ToolTxStart)
        ate.ToolTxRuns = 1;
    return status;
}

int PQT_StartTxExt(VSMP_ADAPTER *, QaCall &)
{
    LOG(LOG_BF, LOG_TRACE, "%s\n", __func__);
    return PQT_NO_REPLY;
}

int PQT_StartRx(VSMP_ADAPTER *pAd, QaCall &qa) { return QL_ATEStartRx(pAd, qa.band); }

// Stops test frames. A carrier continues: PQT_StopContiTx() stops it on the first band, PQT_DBDCContinuousTX() on
// either band.
int PQT_StopTx(VSMP_ADAPTER *pAd, QaCall &qa)
{
    pAd->ATECtrl.ToolTxStart = 0;
    const Status status = ate_stop_frames_and_mps(pAd, qa.band);
    pAd->ATECtrl.ToolTxRuns = 0;
    return status;
}

int PQT_StopContiTx(VSMP_ADAPTER *pAd, QaCall &) { return QL_ATEStopContinousTx(pAd, 1, 0); }

int PQT_StopRx(VSMP_ADAPTER *pAd, QaCall &qa) { return QL_ATEStopRx(pAd, qa.band); }

int PQT_SetTxPath(VSMP_ADAPTER *pAd, QaCall &qa)
{
    // In the tool's value, this bit marks a spatial extension. In TxAntennaSel, the highest bit does.
    constexpr u32 is_extension = 0x8000;
    const u32 selection = qa.read_halfword();
    const u32 path = selection & is_extension ? (selection & ~is_extension) | 0x80000000 : selection;
    return QL_ATESetTxAntenna(pAd, s32(path), qa.band);
}

int PQT_SetRxPath(VSMP_ADAPTER *pAd, QaCall &qa)
{
    return QL_ATESetRxAntenna(pAd, u32(s8(qa.read_halfword())), qa.band);
}

int PQT_SetTxIPG(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const s8 gap = qa.read_word_as_s8();
    LOG(LOG_BF, LOG_TRACE, " %s, val:%d,0x%04x\n", __func__, gap, gap);
    return QL_ATESetAIFS(pAd, u32(gap));
}

template <auto SetPower>
int set_tx_power(VSMP_ADAPTER *pAd, QaCall &qa)
{
    return SetPower(pAd, ATE_TXPOWER{.Power = u32(s16(qa.read_halfword())), .Band = qa.band});
}
constexpr auto PQT_SetTxPower0 = set_tx_power<QL_ATESetTxPower0>, PTQ_SetTxPower1 = set_tx_power<QL_ATESetTxPower1>;

int ignore_without_reply(VSMP_ADAPTER *, QaCall &) { return PQT_NO_REPLY; }

int PQT_SetTxPowerExt(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 power = qa.read_word(), band = qa.read_word(), channel = qa.read_word(), channel_band = qa.read_word(),
              antenna = qa.read_word();
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    return QL_ATESetTxPowerX(
        pAd, {.Ant = antenna, .Power = power, .Channel = channel, .Band = u8(band), .ChannelBand = channel_band});
}

int PQT_FWPacketCMD_ClockSwitchDisable(VSMP_ADAPTER *pAd, QaCall &qa)
{
    return QL_ATEFWPacketCMDClockSwitchDisable(pAd, qa.read_word_as_u8());
}

int PQT_AntennaSelExt(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word(); // only logged: the masks contain the antennas of both bands
    const u8 rf_mode = qa.read_word_as_u8(), rf_port = qa.read_word_as_u8(), ant_port = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, BandIdx:%x, RfModeMask:%x, RfPortMask:%x, AntPortMask:%x\n", __func__, band, rf_mode,
        rf_port, ant_port);
    return QL_ATESetAntennaPort(pAd, rf_mode, rf_port, ant_port);
}

constexpr QA_COMMAND kAdapter[] = {
    {0x1000, PQT_OpenAdapter},
    {0x1001, PQT_CloseAdapter},
    {0x1002, PQT_StartTx, QA_IN_TEST | QA_NEEDS_BAND},
    {0x1003, PQT_StartTxExt},
    ignored_command(0x1004, "PQT_StartTxContiTx"),
    ignored_command(0x1005, "PQT_StartTxCarrier"),
    {0x1006, PQT_StartRx, QA_IN_TEST | QA_NEEDS_BAND},
    {0x1007, PQT_StopTx, QA_NEEDS_BAND},
    {0x1008, PQT_StopContiTx},
    ignored_command(0x1009, "PQT_StopTxCarrier"),
    {0x100A, PQT_StopRx, QA_NEEDS_BAND},
    {0x100B, PQT_SetTxPath, QA_NEEDS_BAND},
    {0x100C, PQT_SetRxPath, QA_NEEDS_BAND},
    {0x100D, PQT_SetTxIPG},
    {0x100E, PQT_SetTxPower0, QA_NEEDS_BAND},
    {0x100F, PTQ_SetTxPower1, QA_NEEDS_BAND},
    {0x1010, ignore_without_reply},
    {0x1011, PQT_SetTxPowerExt},
    {0x1012, ignore_without_reply},
    ignored_command(0x1013, nullptr),
    {0x1014, PQT_FWPacketCMD_ClockSwitchDisable},
    {0x1015, PQT_AntennaSelExt},
};

// --- 0x1100: channel and rate of the first band --------------------------------------------------------------------
int PQT_SetChannel(VSMP_ADAPTER *pAd, QaCall &qa)
{
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[0];
    LOG(LOG_BF, LOG_TRACE, "%s: Channel = %d, BW = %d\n", __func__, band.Channel, band.BW);
    band.Channel = qa.read_word_as_u8();
    return QL_ATESetChannel(pAd, 0, 0, 0);
}

constexpr auto PQT_SetPreamble = set_band0_field<&ATE_BAND_INFO::TxMode>,
               PQT_SetRate = set_band0_field<&ATE_BAND_INFO::Mcs>;

int PQT_SetSystemBW(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u16 bw = u16(qa.read_word());
    LOG(LOG_BF, LOG_TRACE, "%s: BW = %d\n", __func__, bw);
    return QL_ATESetBW(pAd, bw, 0);
}

int PQT_SetPerPktBW(VSMP_ADAPTER *pAd, QaCall &qa)
{
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[0];
    band.PerPktBW = u8(std::min<u32>(qa.read_word(), band.BW));
    LOG(LOG_BF, LOG_TRACE, "%s, %u\n", __func__, band.PerPktBW);
    return PQT_STATUS_OK;
}

int PQT_SetFreqOffset(VSMP_ADAPTER *pAd, QaCall &qa) { return QL_ATESetTxFreqOffset(pAd, qa.read_word()); }

int PQT_LowPower(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 control = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s Control:%d\n", __func__, control);
    return QL_ATELowPower(pAd, control);
}

constexpr QA_COMMAND kRf[] = {
    {0x1100, PQT_SetChannel, QA_IN_TEST},
    {0x1101, PQT_SetPreamble},
    {0x1102, PQT_SetRate},
    ignored_command(0x1103, "PQT_SetNss"),
    {0x1104, PQT_SetSystemBW},
    {0x1105, PQT_SetPerPktBW},
    ignored_command(0x1106, "PQT_SetPrimaryBW"),
    {0x1107, PQT_SetFreqOffset},
    ignored_command(0x1108, "PQT_SetAutoResponder"),
    {0x1109, PQT_SetTssiOnOff},
    ignored_command(0x110A, "PQT_SetRxHighLowTemperatureCompensation"),
    {0x110B, PQT_LowPower, QA_IN_TEST},
};

// --- 0x1200: counters and measurements -----------------------------------------------------------------------------
int PQT_ResetTxRxCounter(VSMP_ADAPTER *pAd, QaCall &)
{
    for (const u32 counter : {9, 10}) // reading clears the counters
        QlAsicGetRxStat(pAd, counter);
    Status status = STATUS_OK;
    for (u8 band = 0; band < ate_band_count(pAd); band++) {
        for (const u8 on : {0, 1}) // switching the PHY counters off and on clears them
            status = first_failure(status, QlCmdSetPhyCounter(pAd, on, band));
        pAd->ATECtrl.Band[band].TxDoneCount = 0;
    }
    QL_ATEUpdateRxStatistic(pAd, ATE_RX_STAT_RESET, nullptr);
    return status;
}

int PQT_GetTxTransmitted(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 count = pAd->ATECtrl.Band[0].TxDoneCount;
    LOG(LOG_BF, LOG_TRACE, "%s: TxDoneCount = %d\n", __func__, count);
    qa.put_word(count);
    return PQT_STATUS_OK;
}

int PQT_CalibrationBypassExt(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 bypass = 2;
    const u32 item = qa.read_word(), band = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s, item:%x, band_idx:%x\n", __func__, item, band);
    return has_band(pAd, band) ? QlCmdDoCalibration(pAd, bypass, item, u8(band)) : PQT_STATUS_BAD_PARAM;
}

int PQT_SetRXVectorIdx(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    const u8 group1 = qa.read_word_as_u8(), group2 = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%d, G1:%d, G2:%d\n", __func__, band, group1, group2);
    return has_band(pAd, band) ? QlCmdSetRxvIndex(pAd, group1, group2, u8(band)) : PQT_STATUS_BAD_PARAM;
}

int PQT_SetFAGCRssiPath(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    const u8 path = qa.read_word_as_u8();
    LOG(LOG_BF, LOG_TRACE, "%s, band_idx:%d, FAGC_Path%d\n", __func__, band, path);
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    const Status status = QlCmdSetFAGCPath(pAd, path, u8(band));
    if (status == STATUS_OK)
        pAd->ATECtrl.Band[band].FagcRssiPath = path;
    return status;
}

constexpr QA_COMMAND kStatistics[] = {
    {0x1200, PQT_ResetTxRxCounter},
    ignored_command(0x1201, "PQT_GetStatistics"),
    ignored_command(0x1202, "PQT_GetRxOKData"),
    ignored_command(0x1203, "PQT_GetRxOKOther"),
    ignored_command(0x1204, "PQT_GetRxAllPktCount"),
    {0x1205, PQT_GetTxTransmitted},
    ignored_command(0x1206, "PQT_GetHwCounter"),
    ignored_command(0x1207, "PQT_CalibrationOperation"),
    {0x1208, PQT_CalibrationBypassExt},
    {0x1209, PQT_SetRXVectorIdx},
    {0x120A, PQT_SetFAGCRssiPath},
};

// --- 0x1400: temperature -------------------------------------------------------------------------------------------
int PQT_GetThermalValue(VSMP_ADAPTER *pAd, QaCall &qa)
{
    u32 &value = pAd->ATECtrl.Band[0].ThermalValue;
    const Status status = QlCmdGetThermalSensorResult(pAd, 0, &value);
    qa.put_word(value);
    return status;
}

constexpr QA_COMMAND kThermal[] = {
    ignored_command(0x1400, "PQT_ReadTempReferenceValue"),
    {0x1401, PQT_GetThermalValue},
    ignored_command(0x1402, "PQT_SetSideBandOption"),
};

} // namespace

constinit const QA_COMMANDS qa_adapter = kAdapter, qa_rf = kRf, qa_statistics = kStatistics, qa_thermal = kThermal;
