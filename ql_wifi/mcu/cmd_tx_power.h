// Commands to the firmware: transmit power. The firmware itself applies the limits and corrections of the transmit
// power. These commands switch the limits and corrections on and off, and query the resulting power. Only
// QlCmdGetTxPower() and QlCmdSetTxPowerCtrl() wait for an answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Switches the power limits of each channel and rate on or off.
Status QlCmdTxPowerSKUCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
// Switches the percentage limit of a band's transmit power on or off.
Status QlCmdTxPowerPercentCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
Status QlCmdTxBfBackoffCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
Status QlCmdTxPwrUppBoundCtrl(VSMP_ADAPTER *, u8 control);
Status QlCmdTxPwrRfTxAntCtrl(VSMP_ADAPTER *, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3);
Status QlCmdATEModeCtrl(VSMP_ADAPTER *, u8 mode);     // reports to the firmware whether the test mode is on
Status QlCmdTxPwrShowInfo(VSMP_ADAPTER *, u8 enable); // the firmware answers with an event, which is logged
// Sets a transmit power for TPC (transmit power control). Fails if central_channel is 0.
Status QlCmdTpcFeatureCtrl(VSMP_ADAPTER *, s8 power, u8 band, u8 central_channel);
Status QlCmdMUPowerCtrl(VSMP_ADAPTER *, u8 force, u8 value, u8 band);
Status QlCmdBFNDPATxDCtrl(VSMP_ADAPTER *, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset);
Status QlCmdTemperatureCtrl(VSMP_ADAPTER *, u8 manual, s8 temperature);

// The five functions below are about external power amplifiers, and about TSSI, the measurement of the transmitted
// signal's strength.
Status QlEPAcheck(VSMP_ADAPTER *); // the firmware answers with an event, from which the driver sets EPAInfo
Status QlATETSSITracking(VSMP_ADAPTER *, u8 enable);
Status QlATEFCBWCfg(VSMP_ADAPTER *, u8 enable);
Status QlTSSICompBackup(VSMP_ADAPTER *, u8 enable);
Status QlTSSICompCfg(VSMP_ADAPTER *);

struct TX_POWER_INFO {
    u8 Type, Address, Power, Band; // Address: offset in the EEPROM image; Power: value at this offset
};
Status QlCmdGetTxPower(VSMP_ADAPTER *, u8 type, u8 channel, u8 band, u8 channel_band, TX_POWER_INFO *);
// Sends the power table of the EEPROM image. While the test mode is on, first changes the antenna's power in the image.
// If the command then fails, restores the old value.
Status QlCmdSetTxPowerCtrl(VSMP_ADAPTER *, u8 antenna, u8 power, u8 channel, u8 band, u8 channel_band);
