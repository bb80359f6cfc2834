// Commands to the firmware: its RF test interface. Each command waits for the answer. CmdTxContinous() and
// CmdTxTonePower() wait up to 3 s. All other commands wait up to 5 s, and pass the answer to the driver's test mode.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Selects the mode of the RF test. mode: 0 is normal operation, 3 is the capture of samples. icap_len: length of the
// capture, sent only with mode 3.
Status QlCmdRfTestSwitchMode(VSMP_ADAPTER *, u32 mode, u8 icap_len, u16 rsp_len);

struct RF_TEST_FUNC {
    le32 FuncIndex;
    u8 data[44]; // format depends on FuncIndex
};
WIRE_SIZE(RF_TEST_FUNC, 48);
Status QlCmdRfTestFunction(VSMP_ADAPTER *, RF_TEST_FUNC, u16 rsp_len);

// --- transmission -----------------------------------------------------------------------------------------------
struct TX_TONE_CFG {
    u8 Start; // 1: starts the tone, 0: stops it
    u8 BandIdx, AntIndex, ToneType, ToneFreq;
    u32 DcOffset_I, DcOffset_Q, Band;
};
Status QlCmdTxTone(VSMP_ADAPTER *, const TX_TONE_CFG &);
// Sets one of the tone's two power values. func_idx: 7 for the first value, 8 for the second.
Status QlCmdTxTonePower(VSMP_ADAPTER *, u32 func_idx, u8 power, u8 antenna, u8 band);

struct TX_CONTINUOUS_CFG {
    u8 Start; // 1: starts the transmission, 0: stops it
    u8 PhyMode, Bw, PriCh, CentralCh, Mcs, WfSel, TxfdMode;
    u32 Band;
};
Status QlCmdTxContinous(VSMP_ADAPTER *, const TX_CONTINUOUS_CFG &);

// CmdTxContinous() and CmdTxTonePower() are older forms of QlCmdTxContinous() and QlCmdTxTonePower(). The driver does
// not use them.
Status CmdTxContinous(VSMP_ADAPTER *, u8 phy_mode, u8 bw, u8 control_channel, u8 mcs, u8 wf_sel, u8 start);
Status CmdTxTonePower(VSMP_ADAPTER *, u32 type, u8 antenna_sel, u8 decrement);

// --- calibration and detectors ----------------------------------------------------------------------------------
constexpr u32 CALIBRATE_ALL = 0x80000000;
// Runs calibrations, or switches them off. func_idx: 1 runs the calibrations in `items`, 2 bypasses them.
Status QlCmdDoCalibration(VSMP_ADAPTER *, u32 func_idx, u32 items, u8 band);
Status QlCmdSetCalDump(VSMP_ADAPTER *, u32 enable);
Status QlCmdSetRDDTest(VSMP_ADAPTER *, u32 start);
Status QlCmdSetRDDTestExt(VSMP_ADAPTER *, u32 detector, u32 input, u32 start);

// --- capture of samples -----------------------------------------------------------------------------------------
struct ICAP_PARAM {
    u32 Trigger, RingCapEn, TriggerEvent, CaptureNode, CaptureLen, CapStopCycle;
    u8 BW;
    u32 MACTriggerEvent, SourceAddrLSB, SourceAddrMSB, Band;
};
// Builds a request with the parameters of a capture, and logs the parameters.
RF_TEST_FUNC make_icap_request(u32 func_idx, const ICAP_PARAM &);
Status QlCmdRfTestIcapParamSet(VSMP_ADAPTER *, const ICAP_PARAM &);
Status QlCmdRfTestIcapResultGet(VSMP_ADAPTER *); // passes the result to the driver's test mode

// --- receiver tests ---------------------------------------------------------------------------------------------
Status QlCmdRfTestSetADC(VSMP_ADAPTER *, u32 channel_freq, u8 ant, u8 bw, u8 sx, u8 band, u8 run_type, u8 f_type);
Status QlCmdRfTestSetRxGain(VSMP_ADAPTER *, u8 lpf_gain, u8 lna, u8 band, u8 ant);
// Configures the tone generator.
Status QlCmdRfTestSetTTG(VSMP_ADAPTER *, u32 channel_freq, u32 tone_freq, u8 power_idx, u8 band);
Status QlCmdRfTestSetTTGOnOff(VSMP_ADAPTER *, u8 enable, u8 band, u8 ant);
