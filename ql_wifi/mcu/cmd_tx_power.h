// Commands to the firmware: transmit power. It applies the rules itself; these switch them and ask what it makes of
// them. Only the last two wait for an answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

[[nodiscard]] int QlCmdTxPowerSKUCtrl(VSMP_ADAPTER *, u8 enable, u8 band);     // limits by channel and rate
[[nodiscard]] int QlCmdTxPowerPercentCtrl(VSMP_ADAPTER *, u8 enable, u8 band); // of what they allow
[[nodiscard]] int QlCmdTxBfBackoffCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
[[nodiscard]] int QlCmdTxPwrUppBoundCtrl(VSMP_ADAPTER *, u8 control);
[[nodiscard]] int QlCmdTxPwrRfTxAntCtrl(VSMP_ADAPTER *, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3);
[[nodiscard]] int QlCmdATEModeCtrl(VSMP_ADAPTER *, u8 mode);     // the test mode runs
[[nodiscard]] int QlCmdTxPwrShowInfo(VSMP_ADAPTER *, u8 enable); // answered by an event, which prints it
[[nodiscard]] int QlCmdTpcFeatureCtrl(VSMP_ADAPTER *, s8 power, u8 band, u8 central_channel); // 2: no channel
[[nodiscard]] int QlCmdMUPowerCtrl(VSMP_ADAPTER *, u8 force, u8 value, u8 band);
[[nodiscard]] int QlCmdBFNDPATxDCtrl(VSMP_ADAPTER *, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset);
[[nodiscard]] int QlCmdTemperatureCtrl(VSMP_ADAPTER *, u8 manual, s8 temperature);

// External amplifiers and the tracking of the signal's strength.
int QlEPAcheck(VSMP_ADAPTER *); // answered by an event: EPAInfo
int QlATETSSITracking(VSMP_ADAPTER *, u8 enable);
int QlATEFCBWCfg(VSMP_ADAPTER *, u8 enable);
int QlTSSICompBackup(VSMP_ADAPTER *, u8 enable);
int QlTSSICompCfg(VSMP_ADAPTER *);

struct TX_POWER_INFO {
    u8 Type, Address, Power, Band; // where it stands in the EEPROM image, and what it is
};
[[nodiscard]] int QlCmdGetTxPower(VSMP_ADAPTER *, u8 type, u8 channel, u8 band, u8 channel_band, TX_POWER_INFO *);
// Sends the EEPROM image's table. While the test mode runs, the antenna's power is changed in the image first.
[[nodiscard]] int QlCmdSetTxPowerCtrl(VSMP_ADAPTER *, u8 antenna, u8 power, u8 channel, u8 band, u8 channel_band);
