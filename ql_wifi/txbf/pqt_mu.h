// The factory's tests of stations that are served at once: each function takes one step of the firmware's algorithm.
//
// 0: on its way, and answered where something is read. 1: refused, not sent, or no answer; what is to be read is then
// as it was. Reports stand in memory as the firmware sent them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;

constexpr u32 MU_USER_NUM = 4;

// --- what is set --------------------------------------------------------------------------------------------------

struct MU_STRUCT_MU_STA_PARAM { // groups that a station belongs to, and its place in each
    le32 gid[2], up[4];
};
WIRE_SIZE(MU_STRUCT_MU_STA_PARAM, 24);
int pqt_wifi_test_mu_set_sta_gid_and_up(VSMP_ADAPTER *, const MU_STRUCT_MU_STA_PARAM *);

int pqt_wifi_test_mu_set_enable(VSMP_ADAPTER *, u8 on);
int pqt_wifi_test_snr_offset_set(VSMP_ADAPTER *, u8 offset);
int pqt_wifi_test_mu_set_zero_nss(VSMP_ADAPTER *, u8 value);
int pqt_wifi_test_mu_speed_up_lq(VSMP_ADAPTER *, u8 value);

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
int pqt_wifi_test_mu_group_set(VSMP_ADAPTER *, const MU_STRUCT_MU_GROUP *);

enum : u32 { METRIC_TABLE_SU = 0, METRIC_TABLE_MU = 1 };
constexpr u32 SU_METRIC_SIZE = 60, MU_METRIC_SIZE = 480;
struct MU_METRIC_TABLE {
    u32 type, length; // a shorter one is filled up with zeros
    const u8 *data;
};
int pqt_wifi_test_mu_table_set(VSMP_ADAPTER *, const MU_METRIC_TABLE *);

struct MU_STRUCT_TRIGGER_MU_TX { // frames to stations 1 to 4
    u8 is_random_pattern;
    le32 payload_length[MU_USER_NUM], rounds, last_station; // their number less one
};
WIRE_SIZE(MU_STRUCT_TRIGGER_MU_TX, 25);
int pqt_wifi_test_mu_trigger_mu_tx(VSMP_ADAPTER *, const MU_STRUCT_TRIGGER_MU_TX *);

// --- what is computed, and read -----------------------------------------------------------------------------------

struct MU_STRUCT_MU_LQ { // whose link quality, or whose first rates
    u8 num_of_user, bandwidth;
    u8 nss_of_user[MU_USER_NUM], pf_mu_id_of_user[MU_USER_NUM];
    u8 num_of_txer, spe_index;
    le32 group_index;
};
WIRE_SIZE(MU_STRUCT_MU_LQ, 16);
int pqt_wifi_test_mu_cal_lq(VSMP_ADAPTER *, const MU_STRUCT_MU_LQ *);
int pqt_wifi_test_mu_cal_init_mcs(VSMP_ADAPTER *, const MU_STRUCT_MU_LQ *);

struct MU_STRUCT_SU_LQ { // of one station alone
    u8 num_of_user, bandwidth, nss_of_user0, pf_mu_id_of_user0, num_of_txer, spe_index, reserved6[2];
    le32 group_index;
};
WIRE_SIZE(MU_STRUCT_SU_LQ, 12);
int pqt_wifi_test_su_cal_lq(VSMP_ADAPTER *, const MU_STRUCT_SU_LQ *);

struct MU_STRUCT_LQ_REPORT {
    le32 lq_report[MU_USER_NUM][5];
};
int pqt_wifi_test_mu_get_lq(VSMP_ADAPTER *, MU_STRUCT_LQ_REPORT *);

struct SU_STRUCT_LQ_REPORT {
    le32 lq_report[5];
};
int pqt_wifi_test_su_get_lq(VSMP_ADAPTER *, SU_STRUCT_LQ_REPORT *);

struct MU_STRUCT_INIT_MCS {
    le32 user_init_mcs[MU_USER_NUM];
};
int pqt_wifi_test_mu_get_init_mcs(VSMP_ADAPTER *, u32 group_index, MU_STRUCT_INIT_MCS *);

struct MU_STRUCT_MU_QD {
    le32 qd_report[14];
};
int pqt_wifi_test_mu_get_qd(VSMP_ADAPTER *, u8 subcarrier, MU_STRUCT_MU_QD *);
