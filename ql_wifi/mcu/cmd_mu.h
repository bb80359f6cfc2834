// Commands to the firmware: MU-MIMO. They also control how the firmware chooses groups of stations and their rates. The
// payload of a command begins with the number of the request (CMD_*). The payload of an answer begins with the number
// of the event (MU_EVENT_* or MURA_EVENT_*).
#pragma once

#include "ql_wifi/mcu/fw_cmd.h"

enum : u8 { // requests of EXT_CMD_ID_MU_CTRL
    CMD_MU_SET_ENABLE = 0,
    CMD_MU_GET_ENABLE,
    CMD_MU_SET_MUPROFILE_ENTRY,
    CMD_MU_GET_MUPROFILE_ENTRY,
    CMD_MU_SET_GROUP_TBL_ENTRY,
    CMD_MU_GET_GROUP_TBL_ENTRY,
    CMD_MU_SET_CLUSTER_TBL_ENTRY,
    CMD_MU_GET_CLUSTER_TBL_ENTRY,
    CMD_MU_SET_GROUP_USER_THRESHOLD,
    CMD_MU_GET_GROUP_USER_THRESHOLD,
    CMD_MU_SET_GROUP_NSS_THRESHOLD,
    CMD_MU_GET_GROUP_NSS_THRESHOLD,
    CMD_MU_SET_TXREQ_MIN_TIME,
    CMD_MU_GET_TXREQ_MIN_TIME,
    CMD_MU_SET_SU_NSS_CHECK,
    CMD_MU_GET_SU_NSS_CHECK,
    CMD_MU_SET_CALC_INIT_MCS,
    CMD_MU_GET_CALC_INIT_MCS,
    CMD_MU_SET_TXOP_DEFAULT,
    CMD_MU_GET_TXOP_DEFAULT,
    CMD_MU_SET_SU_LOSS_THRESHOLD,
    CMD_MU_GET_SU_LOSS_THRESHOLD,
    CMD_MU_SET_MU_GAIN_THRESHOLD,
    CMD_MU_GET_MU_GAIN_THRESHOLD,
    CMD_MU_SET_SECONDARY_AC_POLICY,
    CMD_MU_GET_SECONDARY_AC_POLICY,
    CMD_MU_SET_GROUP_TBL_DMCS_MASK,
    CMD_MU_GET_GROUP_TBL_DMCS_MASK,
    CMD_MU_SET_MAX_GROUP_SEARCH_CNT,
    CMD_MU_GET_MAX_GROUP_SEARCH_CNT,
    CMD_MU_GET_MUPROFILE_TX_STS_CNT,
    CMD_MU_SET_TRIGGER_MU_TX,
    CMD_MU_SET_TRIGGER_GROUP,
    CMD_MU_SET_TRIGGER_DEGROUP,
    CMD_MU_SET_TRIGGER_GID_MGMT_FRAME,
    CMD_MU_SET_TRIGGER_BBP,
    CMD_MU_SET_TRIGGER_SND,
    CMD_PQT_SET_STA_GID_AND_UP = 60, // from here on: requests for factory tests only
    CMD_PQT_SET_ENABLE = 70,
    CMD_PQT_SET_SNR_OFFSET,
    CMD_PQT_SET_ZERO_NSS,
    CMD_PQT_SET_SPEED_UP_LQ,
    CMD_PQT_SET_GROUP,
    CMD_PQT_SET_MU_TABLE,
    CMD_PQT_SET_SU_TABLE,
    CMD_PQT_SET_MU_CALC_LQ,
    CMD_PQT_GET_MU_CALC_LQ,
    CMD_PQT_SET_MU_CALC_INIT_MCS,
    CMD_PQT_GET_INIT_MCS,
    CMD_PQT_GET_QD,
    CMD_PQT_GET_SU_CALC_LQ,
    CMD_PQT_SET_SU_CALC_LQ,
};
enum : u8 { // events that answer EXT_CMD_ID_MU_CTRL
    MU_EVENT_MU_ENABLE = 0,
    MU_EVENT_MUPROFILE_ENTRY,
    MU_EVENT_GROUP_TBL_ENTRY,
    MU_EVENT_CLUSTER_TBL_ENTRY,
    MU_EVENT_GROUP_USER_THRESHOLD,
    MU_EVENT_GROUP_NSS_THRESHOLD,
    MU_EVENT_TXREQ_MIN_TIME,
    MU_EVENT_CALC_INIT_MCS,
    MU_EVENT_SU_NSS_CHECK,
    MU_EVENT_TXOP_DEFAULT,
    MU_EVENT_SU_LOSS_THRESHOLD,
    MU_EVENT_MU_GAIN_THRESHOLD,
    MU_EVENT_SECONDARY_AC_POLICY,
    MU_EVENT_GROUP_TBL_DMCS_MASK,
    MU_EVENT_MAX_GROUP_SEARCH_CNT,
    MU_EVENT_MUPROFILE_TX_STS_CNT,
    MU_EVENT_STATUS,
    MU_EVENT_PQT_GET_INIT_MCS = 0x46,
    MU_EVENT_PQT_GET_LQ,
    MU_EVENT_PQT_GET_SU_LQ,
    MU_EVENT_PQT_GET_QD,
    MU_EVENT_PQT_STATUS,
};

enum : u8 { // requests of EXT_CMD_ID_MURA_CTRL
    CMD_MURA_SET_PERIODIC_SND = 0,
    CMD_MURA_GET_ALGORITHM_STATE,
    CMD_MURA_GET_ALGORITHM_GROUP_STATE,
    CMD_MURA_GET_ALGORITHM_HWFB_STATE,
    CMD_MURA_SET_FIXED_RATE,
    CMD_MURA_SET_FIXED_GROUP_RATE,
    CMD_MURA_SET_TEST_ALGORITHM,
    CMD_MURA_SET_FIXED_SND_PARAM,
    CMD_MURA_SET_PLATFORM_TYPE,
    CMD_MURA_SET_DISABLE_CN3_CN4,
};
enum : u8 { // events that answer EXT_CMD_ID_MURA_CTRL
    MURA_EVENT_GET_ALGORITHM_STATE = 0,
    MURA_EVENT_GET_ALGORITHM_GROUP_STATE,
    MURA_EVENT_GET_ALGORITHM_HWFB_STATE,
};

struct MU_REQUEST {
    u8 id;
    u16 reply = 0; // length of the answer in bytes, including the event number; 0: the request has no answer
    u8 event = 0;
    u8 ext = EXT_CMD_ID_MU_CTRL;
};

// Sends a request. If the request has an answer, also waits for the answer and logs it. values: memory for the values
// of the answer, if the caller needs them.
Status send_mu_mimo_cmd(VSMP_ADAPTER *, const char *name, const MU_REQUEST &, std::span<const u8> payload = {},
                        std::span<u8> values = {});
template <Wire P>
Status send_mu_mimo_cmd(VSMP_ADAPTER *pAd, const char *name, const MU_REQUEST &request, const P &payload,
                        std::span<u8> values = {})
{
    return send_mu_mimo_cmd(pAd, name, request, std::span(reinterpret_cast<const u8 *>(&payload), sizeof payload),
                            values);
}

// Describes the answer that a query waits for. event: the event number. values: the caller's memory for the values of
// the answer. CMD_MSG_ATTR::rsp_buf points to this record.
struct MU_ANSWER {
    u32 event;
    std::span<u8> values;
};
// Copies the values of an answer to the caller that waits for them. Called by the handlers of answers. Returns false if
// the caller waits for another event, the answer contains too few values, or rsp_buf is null.
bool copy_mu_reply_values(const char *name, CMD_MSG *, std::span<const u8> reply);
