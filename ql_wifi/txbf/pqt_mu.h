// Factory tests of MU-MIMO transmission. Each function sends a setting to the firmware, starts test frames or a
// calculation, or reads the report on a calculation.
//
// All functions fail with STATUS_FAIL if the command was not sent. A function that reads a report also fails if the
// firmware does not answer. The memory for the report is then unchanged. Reports have the firmware's format.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MU_USER_NUM = 4;

// --- settings -----------------------------------------------------------------------------------------------------

struct MU_STRUCT_MU_STA_PARAM { // MU-MIMO groups of a station, and its user position in each group
    le32 gid[2], up[4];
};
WIRE_SIZE(MU_STRUCT_MU_STA_PARAM, 24);
Status pqt_wifi_test_mu_set_sta_gid_and_up(VSMP_ADAPTER *, const MU_STRUCT_MU_STA_PARAM *);

Status pqt_wifi_test_mu_set_enable(VSMP_ADAPTER *, u8 on);
Status pqt_wifi_test_snr_offset_set(VSMP_ADAPTER *, u8 offset);
Status pqt_wifi_test_mu_set_zero_nss(VSMP_ADAPTER *, u8 value);
Status pqt_wifi_test_mu_speed_up_lq(VSMP_ADAPTER *, u8 value);

struct MU_STRUCT_MU_GROUP {
    le32 groupIndex, numOfUser;
    le32 fgUserLdpc[MU_USER_NUM];
    le32 shortGI, bw;
    le32 userNss[MU_USER_NUM];
    le32 groupId;
    le32 userUP[MU_USER_NUM], userMuPfId[MU_USER_NUM], userInitMCS[MU_USER_NUM];
    u8 aucUserMacAddr[MU_USER_NUM][ADDR_LEN];
};
WIRE_SIZE(MU_STRUCT_MU_GROUP, 124);
Status pqt_wifi_test_mu_group_set(VSMP_ADAPTER *, const MU_STRUCT_MU_GROUP *);

enum : u32 { METRIC_TABLE_SU = 0, METRIC_TABLE_MU = 1 };
constexpr u32 SU_METRIC_SIZE = 60, MU_METRIC_SIZE = 480;
struct MU_METRIC_TABLE {
    u32 type, length; // length: number of bytes in "data". The rest of the chip's table is filled with zeros
    const u8 *data;
};
Status pqt_wifi_test_mu_table_set(VSMP_ADAPTER *, const MU_METRIC_TABLE *);

struct MU_STRUCT_TRIGGER_MU_TX { // test frames to up to four stations, which have the WCIDs 1 to 4
    u8 is_random_pattern;
    le32 payload_length[MU_USER_NUM], rounds, last_station; // last_station: number of stations minus 1
};
WIRE_SIZE(MU_STRUCT_TRIGGER_MU_TX, 25);
Status pqt_wifi_test_mu_trigger_mu_tx(VSMP_ADAPTER *, const MU_STRUCT_TRIGGER_MU_TX *);

// --- calculations and their reports -------------------------------------------------------------------------------

struct MU_STRUCT_MU_LQ { // stations for which the firmware calculates link quality or initial rates
    u8 num_of_user, bandwidth;
    u8 nss_of_user[MU_USER_NUM], pf_mu_id_of_user[MU_USER_NUM];
    u8 num_of_txer, spe_index;
    le32 group_index;
};
WIRE_SIZE(MU_STRUCT_MU_LQ, 16);
Status pqt_wifi_test_mu_cal_lq(VSMP_ADAPTER *, const MU_STRUCT_MU_LQ *);
Status pqt_wifi_test_mu_cal_init_mcs(VSMP_ADAPTER *, const MU_STRUCT_MU_LQ *);

struct MU_STRUCT_SU_LQ { // the single station for which the firmware calculates link quality
    u8 num_of_user, bandwidth, nss_of_user0, pf_mu_id_of_user0, num_of_txer, spe_index, reserved6[2];
    le32 group_index;
};
WIRE_SIZE(MU_STRUCT_SU_LQ, 12);
Status pqt_wifi_test_su_cal_lq(VSMP_ADAPTER *, const MU_STRUCT_SU_LQ *);

struct MU_STRUCT_LQ_REPORT {
    le32 lq_report[MU_USER_NUM][5];
};
Status pqt_wifi_test_mu_get_lq(VSMP_ADAPTER *, MU_STRUCT_LQ_REPORT *);

struct SU_STRUCT_LQ_REPORT {
    le32 lq_report[5];
};
Status pqt_wifi_test_su_get_lq(VSMP_ADAPTER *, SU_STRUCT_LQ_REPORT *);

struct MU_STRUCT_INIT_MCS {
    le32 user_init_mcs[MU_USER_NUM];
};
Status pqt_wifi_test_mu_get_init_mcs(VSMP_ADAPTER *, u32 group_index, MU_STRUCT_INIT_MCS *);

struct MU_STRUCT_MU_QD {
    le32 qd_report[14];
};
Status pqt_wifi_test_mu_get_qd(VSMP_ADAPTER *, u8 subcarrier, MU_STRUCT_MU_QD *);
