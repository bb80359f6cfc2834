// Commands to the firmware: functions of the test mode. Queries wait for the answer. All other commands don't wait.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

enum : u8 { // CMD_ATE_TEST::function
    ATE_NONE = 0,
    ATE_MAC_SWITCH = 1,
    ATE_RX_PATH = 2,
    ATE_RX_FILTER_MASK = 3,
    ATE_TX_STREAM = 4,
    ATE_TSSI = 5,
    ATE_DPD = 6,
    ATE_CFG_7 = 7,
    ATE_TEMP_COMP = 8,
    ATE_RX_FILTER_LEN = 9,
    ATE_SET_FREQ_OFFSET = 10,
    ATE_GET_FREQ_OFFSET = 11,
    ATE_GET_TSSI = 12,
    ATE_GET_DPD = 13,
    ATE_GET_THERMAL = 14,
    ATE_RXV_INDEX = 15,
    ATE_FAGC_PATH = 16,
    ATE_PHY_COUNTER = 17,
    ATE_ANTENNA_PORT = 18,
    ATE_SLOT_TIME = 19,
    ATE_CFG_20 = 20,
    ATE_TXPWR_CTRL = 21,
    ATE_GET_22 = 22,
    ATE_SINGLE_SKU = 24,
    ATE_POWER_PERCENT = 25,
    ATE_BF_BACKOFF = 26,
    ATE_POWER_DROP = 27,
};
struct CMD_ATE_TEST {
    u8 testing, function, reserved2[2];
    u8 param[12]; // format depends on `function`
};
WIRE_SIZE(CMD_ATE_TEST, 16);
// Sends a command that calls a function of the firmware's test mode. Some functions change settings of the firmware.
// The settings that are listed in test_mode/ate_backup.cpp are restored when the test mode ends.
Status QlCmdATETest(VSMP_ADAPTER *, const CMD_ATE_TEST &);

// Features that QlCmdCfgOnOff() switches on or off. An unknown type (above 8) is sent as ATE_NONE.
enum : u8 {
    ATE_CFG_ONOFF_TSSI = 0,
    ATE_CFG_ONOFF_DPD = 1,
    ATE_CFG_ONOFF_TEMP_COMP = 3,
    ATE_CFG_ONOFF_TXPWR_CTRL = 5,
    ATE_CFG_ONOFF_SINGLE_SKU = 6,
    ATE_CFG_ONOFF_POWER_PERCENT = 7,
    ATE_CFG_ONOFF_BF_BACKOFF = 8,
};
Status QlCmdCfgOnOff(VSMP_ADAPTER *, u8 type, u32 enable, u8 band);
// Reads whether a feature is on. Succeeds only for the types 0, 1 and 3 (ATE_CFG_ONOFF_*).
Status QlCmdGetCfgOnOff(VSMP_ADAPTER *, u8 type, u32 band, u8 *enable);

Status QlCmdRxFilterPktLen(VSMP_ADAPTER *, u8 enable, u8 band, u32 length);
Status QlCmdSetFreqOffset(VSMP_ADAPTER *, u32 offset);
Status QlCmdGetFreqOffset(VSMP_ADAPTER *, u32 *offset);
Status QlCmdSetRxvIndex(VSMP_ADAPTER *, u8 group1, u8 group2, u8 band);
Status QlCmdSetFAGCPath(VSMP_ADAPTER *, u8 path, u8 band);
Status QlCmdSetPhyCounter(VSMP_ADAPTER *, u8 control, u8 band); // also works outside of the test mode
Status QlCmdSetAntennaPort(VSMP_ADAPTER *, u8 rf_mode_mask, u8 rf_port_mask, u8 ant_port_mask);
Status QlCmdATESetSlotTime(VSMP_ADAPTER *, u8 slot, u8 sifs, u8 rifs, u16 eifs, u8 band);
Status QlCmdATESetPowerDropLevel(VSMP_ADAPTER *, u8 level, u8 band);
Status QlCmdClockSwitchDisable(VSMP_ADAPTER *, u8 disable);
