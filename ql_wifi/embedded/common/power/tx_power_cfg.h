// Firmware commands that switch or set features of the transmit power. The functions do not wait for the firmware's
// response. True: the command was sent, or TxPowerShowInfo() had nothing to send because "enable" is 0.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct WDEV;

bool TxPowerSKUCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
bool TxPowerPercentCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
bool TxPowerBfBackoffCtrl(VSMP_ADAPTER *, u8 enable, u8 band);
bool TxPowerBoundCtrl(VSMP_ADAPTER *, u8 enable);
bool TxPowerRfTxAnt(VSMP_ADAPTER *, u8 enable, u8 wf0, u8 wf1, u8 wf2, u8 wf3);
bool TxPowerShowInfo(VSMP_ADAPTER *, u8 enable);
bool TOAECtrlCmd(VSMP_ADAPTER *, u8 control);
bool EDCCACtrlCmd(VSMP_ADAPTER *, u8 band, u8 control);
bool MUPowerCtrlCmd(VSMP_ADAPTER *, u8 force, u8 value, u8 band);
bool BFNDPATxDCtrlCmd(VSMP_ADAPTER *, u8 manual, u8 tx_mode, u8 rate, u8 bw, u8 power_offset);
bool TemperatureCtrl(VSMP_ADAPTER *, u8 manual, s8 temperature);
bool TxPowerTpcFeatureForceCtrl(VSMP_ADAPTER *, s8 power, u8 band, u8 central_channel);
// Calls TxPowerTpcFeatureForceCtrl() for the interface's band and channel. Returns false if b80211TPC is 0.
bool TxPowerTpcFeatureCtrl(VSMP_ADAPTER *, WDEV *, s8 power);
