// Commands to the firmware: airtime fairness ("vow"), early packet drop (RED), and the mode of the firmware's feature
// "CPS" (setting CP_SUPPORT). QlCmdSetVoWCounterCtrl() and the commands for RED and CPS don't wait for an answer.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

// Airtime settings of a station.
struct VOW_DRR_CTRL_T {
    le32 field; // ENUM_VOW_DRR_*
    u8 wcid;
    u8 status; // in an answer, 1 means that the firmware has applied the setting
    u8 reserved6[6];
    u8 value[8]; // one word or eight quanta, depending on `field`
};
WIRE_SIZE(VOW_DRR_CTRL_T, 20);

// Airtime settings of a group, which is usually a BSS.
struct VOW_GROUP_CTRL_T {
    le32 field; // ENUM_VOW_GROUP_*
    u8 group;
    u8 status; // in an answer, 1 means that the firmware has applied the setting
    u8 reserved6[6];
    le32 value;
    struct Limits {
        le32 word[4];
    } limits[16];
    u8 quantum[16];
};
WIRE_SIZE(VOW_GROUP_CTRL_T, 288);

// General airtime settings, and settings with one bit for each group of stations (usually a BSS). The firmware changes
// only the bits of `value` that are set in `mask`.
struct VOW_FEATURE_CTRL_T {
    le16 mask[10], value[10];
};
WIRE_SIZE(VOW_FEATURE_CTRL_T, 40);

// Settings and counters for the airtime of received frames.
struct VOW_RX_AT_CTRL_T {
    le16 field, sub_item; // sub_item: VOW_RX_AT_*, or VOW_RX_TIME_* if `field` is 4
    le32 set_status, get_status;
    u8 reserved12[12];
    u8 value[44]; // format depends on `field`
};
WIRE_SIZE(VOW_RX_AT_CTRL_T, 68);

// Settings of the airtime estimator and of the detector for bad nodes.
struct VOW_MODULE_CTRL_T {
    le16 field, sub_item; // sub_item: VOW_AT_EST_* or VOW_BN_*
    le32 set_status, get_status;
    u8 reserved12[12];
    u8 value[76];
};
WIRE_SIZE(VOW_MODULE_CTRL_T, 100);

// QlCmdSetVoWDRRCtrl() and QlCmdSetVoWGroupCtrl() also fail if the answer says that the firmware has not applied the
// setting.
Status QlCmdSetVoWDRRCtrl(VSMP_ADAPTER *, const VOW_DRR_CTRL_T *);
Status QlCmdSetVoWGroupCtrl(VSMP_ADAPTER *, const VOW_GROUP_CTRL_T *);
Status QlCmdSetVoWFeatureCtrl(VSMP_ADAPTER *, const VOW_FEATURE_CTRL_T *);
Status QlCmdSetVoWRxAirtimeCtrl(VSMP_ADAPTER *, const VOW_RX_AT_CTRL_T *);
// Reads settings or counters. The answer overwrites the caller's record.
Status QlCmdGetVoWRxAirtimeCtrl(VSMP_ADAPTER *, VOW_RX_AT_CTRL_T *);
Status QlCmdSetVoWModuleCtrl(VSMP_ADAPTER *, const VOW_MODULE_CTRL_T *);
Status QlCmdSetVoWCounterCtrl(VSMP_ADAPTER *, u8 command, u8 value);

// Each of these functions sends a command to the processor mcu_dest: MCU_DEST_N9 or MCU_DEST_CR4. For any other
// mcu_dest, the function sends nothing and returns STATUS_NO_RESOURCE.
Status QlCmdSetRedEnable(VSMP_ADAPTER *, u16 mcu_dest, u32 enable);
Status QlCmdSetRedShowSta(VSMP_ADAPTER *, u16 mcu_dest, u32 wcid);
Status QlCmdSetRedTargetDelay(VSMP_ADAPTER *, u16 mcu_dest, u32 delay);
Status QlCmdSetCPSEnable(VSMP_ADAPTER *, u16 mcu_dest, u32 mode);
