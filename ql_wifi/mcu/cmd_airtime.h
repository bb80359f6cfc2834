// Commands to the firmware: shares of the air ("vow"), early drop and CP. Where it waits for its answer, a command
// returns 0, or the status of what went wrong.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

struct VOW_DRR_CTRL_T { // a station's share
    le32 field;         // ENUM_VOW_DRR_*
    u8 wcid;
    u8 status; // of the answer; 1: carried out
    u8 reserved6[6];
    u8 value[8]; // a word, or eight quanta
};
WIRE_SIZE(VOW_DRR_CTRL_T, 20);

struct VOW_GROUP_CTRL_T { // a group's share
    le32 field;           // ENUM_VOW_GROUP_*
    u8 group;
    u8 status; // as above
    u8 reserved6[6];
    le32 value;
    struct Limits {
        le32 word[4];
    } limits[16];
    u8 quantum[16];
};
WIRE_SIZE(VOW_GROUP_CTRL_T, 288);

struct VOW_FEATURE_CTRL_T { // each value counts where its mask has bits
    le16 mask[10], value[10];
};
WIRE_SIZE(VOW_FEATURE_CTRL_T, 40);

struct VOW_RX_AT_CTRL_T { // airtime of what is received
    le16 field, sub_item; // VOW_RX_AT_*
    le32 set_status, get_status;
    u8 reserved12[12];
    u8 value[44]; // by field
};
WIRE_SIZE(VOW_RX_AT_CTRL_T, 68);

struct VOW_MODULE_CTRL_T { // estimator and bad-node detector
    le16 field, sub_item;  // VOW_MODULE_*
    le32 set_status, get_status;
    u8 reserved12[12];
    u8 value[76];
};
WIRE_SIZE(VOW_MODULE_CTRL_T, 100);

[[nodiscard]] int QlCmdSetVoWDRRCtrl(VSMP_ADAPTER *, const VOW_DRR_CTRL_T *); // 1 also when the firmware refused
[[nodiscard]] int QlCmdSetVoWGroupCtrl(VSMP_ADAPTER *, const VOW_GROUP_CTRL_T *);
[[nodiscard]] int QlCmdSetVoWFeatureCtrl(VSMP_ADAPTER *, const VOW_FEATURE_CTRL_T *);
[[nodiscard]] int QlCmdSetVoWRxAirtimeCtrl(VSMP_ADAPTER *, const VOW_RX_AT_CTRL_T *);
[[nodiscard]] int QlCmdGetVoWRxAirtimeCtrl(VSMP_ADAPTER *, VOW_RX_AT_CTRL_T *); // the answer takes the record's place
[[nodiscard]] int QlCmdSetVoWModuleCtrl(VSMP_ADAPTER *, const VOW_MODULE_CTRL_T *);
[[nodiscard]] int QlCmdSetVoWCounterCtrl(VSMP_ADAPTER *, u8 command, u8 value);

// To the processor MCU_DEST_*. 3 for another one.
[[nodiscard]] int QlCmdSetRedEnable(VSMP_ADAPTER *, u16 mcu_dest, u32 enable);
[[nodiscard]] int QlCmdSetRedShowSta(VSMP_ADAPTER *, u16 mcu_dest, u32 wcid);
[[nodiscard]] int QlCmdSetRedTargetDelay(VSMP_ADAPTER *, u16 mcu_dest, u32 delay);
[[nodiscard]] int QlCmdSetCPSEnable(VSMP_ADAPTER *, u16 mcu_dest, u32 mode);
