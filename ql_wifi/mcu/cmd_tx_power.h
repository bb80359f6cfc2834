// Commands to the firmware: transmit power. The firmware applies the power rules itself. These commands switch the
// rules on and off, and query the resulting power. Only QlCmdGetTxPower() and QlCmdSetTxPowerCtrl() wait for an answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Switches the power limits by channel and rate on or off.
[[nodiscard]] int QlCmdTxPowerSKUCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
// Switches the band's power percentage on or off.
[[nodiscard]] int QlCmdTxPowerPercentCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
[[nodiscard]] int QlCmdTxBfBackoffCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
[[nodiscard]] int QlCmdTxPwrUppBoundCtrl(VSMP_ADAPTER *, u8 control);
[[nodiscard]] int QlCmdTxPwrRfTxAntCtrl(VSMP_ADAPTER *, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3);
[[nodiscard]] int QlCmdATEModeCtrl(VSMP_ADAPTER *, u8 mode);     // mode: 1 while the test mode is on
[[nodiscard]] int QlCmdTxPwrShowInfo(VSMP_ADAPTER *, u8 enable); // the answer comes as an event, which is logged
// Returns 2 if central_channel is 0.
[[nodiscard]] int QlCmdTpcFeatureCtrl(VSMP_ADAPTER *, s8 power, u8 band, u8 central_channel);
[[nodiscard]] int QlCmdMUPowerCtrl(VSMP_ADAPTER *, u8 force, u8 value, u8 band);
[[nodiscard]] int QlCmdBFNDPATxDCtrl(VSMP_ADAPTER *, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset);
[[nodiscard]] int QlCmdTemperatureCtrl(VSMP_ADAPTER *, u8 manual, s8 temperature);

// External power amplifiers, and TSSI: the measurement of the transmitted signal's strength.
int QlEPAcheck(VSMP_ADAPTER *); // the answer comes as an event, which sets EPAInfo
int QlATETSSITracking(VSMP_ADAPTER *, u8 enable);
int QlATEFCBWCfg(VSMP_ADAPTER *, u8 enable);
int QlTSSICompBackup(VSMP_ADAPTER *, u8 enable);
int QlTSSICompCfg(VSMP_ADAPTER *);

struct TX_POWER_INFO {
    u8 Type, Address, Power, Band; // Address: offset in the EEPROM image; Power: the value there
};
[[nodiscard]] int QlCmdGetTxPower(VSMP_ADAPTER *, u8 type, u8 channel, u8 band, u8 channel_band, TX_POWER_INFO *);
// Sends the power table of the EEPROM image. While the test mode is on, first changes the antenna's power in the image.
[[nodiscard]] int QlCmdSetTxPowerCtrl(VSMP_ADAPTER *, u8 antenna, u8 power, u8 channel, u8 band, u8 channel_band);
