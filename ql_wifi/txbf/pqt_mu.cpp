#include "ql_wifi/txbf/pqt_mu.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/txbf/mu_cmds.h"
#include "ql_wifi/txbf/mu_reply.h"

#define PRINT(...) LOG(LOG_BF, LOG_ERROR, __VA_ARGS__)
#define PRINT_PIECE(...) LOG_PIECE(LOG_BF, LOG_ERROR, __VA_ARGS__)

// --- settings -----------------------------------------------------------------------------------------------------

template <Wire P>
static Status send_pqt_command(VSMP_ADAPTER *pAd, const char *name, u8 request, const P &payload)
{
    return send_mu_mimo_cmd(pAd, name, {request}, payload) == STATUS_OK ? STATUS_OK : STATUS_FAIL;
}

template <Wire P>
static void show_mu_record(const char *title, const char *name, std::span<const MU_FIELDS> fields, const P &record)
{
    PRINT(title, name);
    show_mu_fields(fields, reinterpret_cast<const u8 *>(&record));
}

Status pqt_wifi_test_mu_set_sta_gid_and_up(VSMP_ADAPTER *pAd, const MU_STRUCT_MU_STA_PARAM *station)
{
    constexpr MU_FIELDS fields[] = {{32, 2, "gid[%u] = %u"}, {32, 4, "up[%u] = %u"}};
    show_mu_record("%s: MU_STRUCT_MU_STA_PARAM", __func__, fields, *station);
    return send_pqt_command(pAd, __func__, CMD_PQT_SET_STA_GID_AND_UP, *station);
}

static Status send_pqt_value(VSMP_ADAPTER *pAd, const char *name, u8 request, u8 value)
{
    PRINT("%s: value = %u", name, value);
    return send_pqt_command(pAd, name, request, value);
}
Status pqt_wifi_test_mu_set_enable(VSMP_ADAPTER *pAd, u8 on)
{
    return send_pqt_value(pAd, __func__, CMD_PQT_SET_ENABLE, on);
}
Status pqt_wifi_test_snr_offset_set(VSMP_ADAPTER *pAd, u8 offset)
{
    return send_pqt_value(pAd, __func__, CMD_PQT_SET_SNR_OFFSET, offset);
}
Status pqt_wifi_test_mu_set_zero_nss(VSMP_ADAPTER *pAd, u8 value)
{
    return send_pqt_value(pAd, __func__, CMD_PQT_SET_ZERO_NSS, value);
}
Status pqt_wifi_test_mu_speed_up_lq(VSMP_ADAPTER *pAd, u8 value)
{
    return send_pqt_value(pAd, __func__, CMD_PQT_SET_SPEED_UP_LQ, value);
}

struct PqtGroup {
    le32 group_index;
    u8 ldpc[MU_USER_NUM], nss[MU_USER_NUM], init_mcs[MU_USER_NUM], pf_mu_id[MU_USER_NUM];
    u8 num_of_user, group_id, short_gi, bw;
};
WIRE_SIZE(PqtGroup, 24);

Status pqt_wifi_test_mu_group_set(VSMP_ADAPTER *pAd, const MU_STRUCT_MU_GROUP *group)
{
    constexpr MU_FIELDS fields[] = {
        {32, 1, "groupIndex = %u"},    {32, 1, "numOfUser = %u"}, {32, 4, "fgUser%uLdpc = %u"},
        {32, 1, "shortGI = %u"},       {32, 1, "bw = %u"},        {32, 4, "user%uNss = %u"},
        {32, 1, "groupId = %u"},       {32, 4, "user%uUP = %u"},  {32, 4, "user%uMuPfId = %u"},
        {32, 4, "user%uInitMCS = %u"},
    };
    show_mu_record("%s: MU_STRUCT_MU_GROUP Content ", __func__, fields, *group);

    PqtGroup cmd{.group_index = group->groupIndex,
                 .num_of_user = u8(group->numOfUser),
                 .group_id = u8(group->groupId),
                 .short_gi = u8(group->shortGI),
                 .bw = u8(group->bw)};
    for (u32 i = 0; i < MU_USER_NUM; i++) {
        PRINT("aucUser%uMacAddr = %pM", i, group->aucUserMacAddr[i]);
        cmd.ldpc[i] = u8(group->fgUserLdpc[i]);
        cmd.nss[i] = u8(group->userNss[i]);
        cmd.init_mcs[i] = u8(group->userInitMCS[i]);
        cmd.pf_mu_id[i] = u8(group->userMuPfId[i]);
    }
    return send_pqt_command(pAd, __func__, CMD_PQT_SET_GROUP, cmd);
}

struct METRIC_KIND { // a row of kMetrics, whose index is METRIC_TABLE_*
    u8 request;
    u16 size, in_a_line;
    const char *title, *too_long;
};
static constexpr METRIC_KIND kMetrics[] = {
    {CMD_PQT_SET_SU_TABLE, SU_METRIC_SIZE, 3, "su_metric_table:", "length(%u) error!!should < su_metric_tbl(%zu)"},
    {CMD_PQT_SET_MU_TABLE, MU_METRIC_SIZE, 8, "mu_metric_table:", "length(%u) error!!should < mu_metric_tbl(%zu)"},
};

static void show_metric_table(const METRIC_KIND &kind, const u8 *table)
{
    PRINT(kind.title);
    for (u32 i = 0; i < kind.size; i++)
        PRINT_PIECE((i + 1) % kind.in_a_line ? "%02x " : "%02x\n", table[i]);
}

Status pqt_wifi_test_mu_table_set(VSMP_ADAPTER *pAd, const MU_METRIC_TABLE *given)
{
    if (given->type >= std::size(kMetrics)) {
        PRINT("error type!");
        return STATUS_FAIL;
    }
    const METRIC_KIND &kind = kMetrics[given->type];
    if (given->length > kind.size) {
        PRINT(kind.too_long, given->length, kind.size);
        return STATUS_FAIL;
    }
    u8 *table;
    if (os_alloc_mem(pAd, &table, kind.size) != STATUS_OK)
        return STATUS_FAIL;
    os_zero_mem(table, kind.size);
    os_move_mem(table, given->data, given->length);
    show_metric_table(kind, table);
    const Status status = send_mu_mimo_cmd(pAd, __func__, {kind.request}, std::span<const u8>(table, kind.size));
    os_free_mem(table);
    return status == STATUS_OK ? STATUS_OK : STATUS_FAIL;
}

Status pqt_wifi_test_mu_trigger_mu_tx(VSMP_ADAPTER *pAd, const MU_STRUCT_TRIGGER_MU_TX *given)
{
    constexpr MU_FIELDS fields[] = {
        {8, 1, "ucAcIndex = %u"},
        {8, 1, "fgIsRandomPattern = %u"},
        {16, 1},
        {32, 1, "u4NumOfSTAs = %u"},
        {32, 1, "u4Round = %u"},
        {32, 4, "au4PayloadLength[%u] = %u"},
        {8, 4, "aucWlanIndexArray[%u] = %u"},
    };
    constexpr u8 best_effort = 1;
    if (given->last_station >= MU_USER_NUM)
        return STATUS_FAIL;
    MD_SET_TRIGGER_MU_TX_FRAME frame{.ucAcIndex = best_effort,
                                     .fgIsRandomPattern = given->is_random_pattern,
                                     .u4NumOfSTAs = given->last_station + 1,
                                     .u4Round = given->rounds,
                                     .aucWlanIndexArray = {1, 2, 3, 4}};
    os_move_mem(frame.au4PayloadLength, given->payload_length, sizeof frame.au4PayloadLength);
    show_mu_record("%s:MD_SET_TRIGGER_MU_TX_FRAME", __func__, fields, frame);
    return send_pqt_command(pAd, __func__, CMD_MU_SET_TRIGGER_MU_TX, frame);
}

// --- calculations -------------------------------------------------------------------------------------------------

static constexpr MU_FIELDS kMuLq[] = {
    {8, 1, "num_of_user = %u"},        {8, 1, "bandwidth = %u"},   {8, 4, "nss_of_user%u = %u"},
    {8, 4, "pf_mu_id_of_user%u = %u"}, {8, 1, "num_of_txer = %u"}, {8, 1, "spe_index = %u"},
    {32, 1, "group_index = %u"},
};
static constexpr MU_FIELDS kSuLq[] = {
    {8, 1, "num_of_user = %u"},
    {8, 1, "bandwidth = %u"},
    {8, 1, "nss_of_user0 = %u"},
    {8, 1, "pf_mu_id_of_user0 = %u"},
    {8, 1, "num_of_txer = %u"},
    {8, 1, "spe_index = %u"},
    {16, 1},
    {32, 1, "group_index = %u"},
};

Status pqt_wifi_test_mu_cal_lq(VSMP_ADAPTER *pAd, const MU_STRUCT_MU_LQ *users)
{
    show_mu_record("%s: CMD_PQT_SET_MU_CALC_LQ", __func__, kMuLq, *users);
    return send_pqt_command(pAd, __func__, CMD_PQT_SET_MU_CALC_LQ, *users);
}

Status pqt_wifi_test_mu_cal_init_mcs(VSMP_ADAPTER *pAd, const MU_STRUCT_MU_LQ *users)
{
    show_mu_record("%s: CMD_PQT_SET_MU_CALC_INIT_MCS", __func__, kMuLq, *users);
    return send_pqt_command(pAd, __func__, CMD_PQT_SET_MU_CALC_INIT_MCS, *users);
}

Status pqt_wifi_test_su_cal_lq(VSMP_ADAPTER *pAd, const MU_STRUCT_SU_LQ *user)
{
    show_mu_record("%s: CMD_PQT_SET_SU_CALC_LQ", __func__, kSuLq, *user);
    return send_pqt_command(pAd, __func__, CMD_PQT_SET_SU_CALC_LQ, *user);
}

// --- reports ------------------------------------------------------------------------------------------------------

template <Wire Report>
static Status request_pqt_report(VSMP_ADAPTER *pAd, const char *name, u8 request, u8 event, std::span<const u8> payload,
                                 Report *report)
{
    const MU_REQUEST query{request, sizeof(le32) + sizeof *report, event};
    const std::span memory{reinterpret_cast<u8 *>(report), sizeof *report};
    return send_mu_mimo_cmd(pAd, name, query, payload, memory) == STATUS_OK ? STATUS_OK : STATUS_FAIL;
}

Status pqt_wifi_test_mu_get_lq(VSMP_ADAPTER *pAd, MU_STRUCT_LQ_REPORT *report)
{
    return request_pqt_report(pAd, __func__, CMD_PQT_GET_MU_CALC_LQ, MU_EVENT_PQT_GET_LQ, {}, report);
}

Status pqt_wifi_test_su_get_lq(VSMP_ADAPTER *pAd, SU_STRUCT_LQ_REPORT *report)
{
    return request_pqt_report(pAd, __func__, CMD_PQT_GET_SU_CALC_LQ, MU_EVENT_PQT_GET_SU_LQ, {}, report);
}

Status pqt_wifi_test_mu_get_init_mcs(VSMP_ADAPTER *pAd, u32 group_index, MU_STRUCT_INIT_MCS *report)
{
    PRINT("%s: group_index = %u", __func__, group_index);
    return request_pqt_report(pAd, __func__, CMD_PQT_GET_INIT_MCS, MU_EVENT_PQT_GET_INIT_MCS, le32(group_index).byte,
                              report);
}

Status pqt_wifi_test_mu_get_qd(VSMP_ADAPTER *pAd, u8 subcarrier, MU_STRUCT_MU_QD *report)
{
    PRINT("%s: subcarrier = %u", __func__, subcarrier);
    return request_pqt_report(pAd, __func__, CMD_PQT_GET_QD, MU_EVENT_PQT_GET_QD, {&subcarrier, 1}, report);
}

// --- private commands for the functions above ---------------------------------------------------------------------

struct PQT_COMMAND {
    const char *keyword;
    MU_NUMBERS numbers;
    Status (*run)(VSMP_ADAPTER *, const u8 *values);
};

static bool run_command_row(VSMP_ADAPTER *pAd, const PQT_COMMAND &row, char *text)
{
    MU_PAYLOAD values;
    const bool valid = parse_mu_payload(row.numbers, text, &values);
    if (!valid)
        LOG(LOG_CFG, LOG_ERROR, "%s: Invalid parameters", row.keyword);
    const bool done = valid && row.run(pAd, values.bytes) == STATUS_OK;
    LOG(LOG_CFG, LOG_ERROR, "%s:CMD %s", row.keyword, done ? "Success" : "Fail");
    return done;
}

template <class Record, Status (*Send)(VSMP_ADAPTER *, const Record *)>
static Status call_with_record(VSMP_ADAPTER *pAd, const u8 *values)
{
    return Send(pAd, reinterpret_cast<const Record *>(values));
}
template <Status (*Send)(VSMP_ADAPTER *, u8)>
static Status call_with_first_value(VSMP_ADAPTER *pAd, const u8 *values)
{
    return Send(pAd, values[0]);
}

static Status set_mu_enabled(VSMP_ADAPTER *pAd, const u8 *values)
{
    LOG(LOG_CFG, LOG_ERROR, "%s,MU is %s", "pqt_mu_set_enable", values[0] == 1 ? "Enable" : "Disable");
    return pqt_wifi_test_mu_set_enable(pAd, values[0]);
}

struct MetricFill {
    le32 type;
    u8 value;
};
static Status fill_and_send_metric_table(VSMP_ADAPTER *pAd, const MetricFill *filling)
{
    const u32 type = filling->type;
    if (type >= std::size(kMetrics)) {
        LOG(LOG_CFG, LOG_ERROR, "%s: Type error(%u)!!! neither MU nor SU", "pqt_mu_set_mu_tbl", type);
        return STATUS_FAIL;
    }
    u8 data[MU_METRIC_SIZE];
    os_fill_mem(data, sizeof data, filling->value);
    const MU_METRIC_TABLE table{type, kMetrics[type].size, data};
    return pqt_wifi_test_mu_table_set(pAd, &table);
}

static Status set_example_group(VSMP_ADAPTER *pAd, const u8 *)
{
    static constexpr MU_STRUCT_MU_GROUP group{
        .numOfUser = 1, .fgUserLdpc = {1, 1, 1, 1}, .groupId = 10, .userMuPfId = {0, 1, 2, 3}};
    return pqt_wifi_test_mu_group_set(pAd, &group);
}

static Status show_mu_link_quality(VSMP_ADAPTER *pAd, const u8 *)
{
    MU_STRUCT_LQ_REPORT report{};
    const Status status = pqt_wifi_test_mu_get_lq(pAd, &report);
    if (status == STATUS_OK)
        show_mu_record("%s:MU_STRUCT_LQ_REPORT", "pqt_mu_get_lq", kLqReport, report);
    return status;
}

static Status show_su_link_quality(VSMP_ADAPTER *pAd, const u8 *)
{
    SU_STRUCT_LQ_REPORT report{};
    const Status status = pqt_wifi_test_su_get_lq(pAd, &report);
    if (status == STATUS_OK)
        show_mu_record("%s:SU_STRUCT_LQ_REPORT", "pqt_su_get_lq", kSuLqReport, report);
    return status;
}

static Status show_init_mcs(VSMP_ADAPTER *pAd, const le32 *group_index)
{
    MU_STRUCT_INIT_MCS report{};
    const Status status = pqt_wifi_test_mu_get_init_mcs(pAd, *group_index, &report);
    if (status == STATUS_OK) {
        PRINT("group_index = %u", u32(*group_index));
        show_mu_fields(kInitMcs, report.user_init_mcs[0].byte);
    }
    return status;
}

static Status show_qd_report(VSMP_ADAPTER *pAd, u8 subcarrier)
{
    MU_STRUCT_MU_QD report{};
    const Status status = pqt_wifi_test_mu_get_qd(pAd, subcarrier, &report);
    if (status == STATUS_OK)
        show_mu_record("%s:MU_STRUCT_MU_QD", "pqt_mu_get_qd", kQdReport, report);
    return status;
}

static constexpr MU_NUMBERS kNone{}, kByte{.widths = {8}, .separator = ':'},
    kMuUsers{.widths = {8, 8, 8, 8, 8, 8, 8, 8, 8, 8, 8, MU_ZERO | 8, 32}, .separator = ':'};

static constexpr PQT_COMMAND kSet[] = {
    {"pqt_mu_cal_init_mcs", kMuUsers, call_with_record<MU_STRUCT_MU_LQ, pqt_wifi_test_mu_cal_init_mcs>},
    {"pqt_mu_cal_lq", kMuUsers, call_with_record<MU_STRUCT_MU_LQ, pqt_wifi_test_mu_cal_lq>},
    {"pqt_su_cal_lq",
     {.widths = {8, 8, 8, 8, 8, MU_ZERO | 24, 32}, .separator = ':'},
     call_with_record<MU_STRUCT_SU_LQ, pqt_wifi_test_su_cal_lq>},
    {"pqt_mu_set_snr_offset", kByte, call_with_first_value<pqt_wifi_test_snr_offset_set>},
    {"pqt_mu_set_zero_nss", kByte, call_with_first_value<pqt_wifi_test_mu_set_zero_nss>},
    {"pqt_mu_set_speedup_lq", kByte, call_with_first_value<pqt_wifi_test_mu_speed_up_lq>},
    {"pqt_mu_set_mu_tbl",
     {.widths = {32, 8}, .separator = ':'},
     call_with_record<MetricFill, fill_and_send_metric_table>},
    {"pqt_mu_set_group", kNone, set_example_group},
    {"pqt_mu_set_enable", kByte, set_mu_enabled},
    {"pqt_mu_set_gid_up",
     {.widths = {32, 32, 32, 32, 32, 32}, .separator = ':'},
     call_with_record<MU_STRUCT_MU_STA_PARAM, pqt_wifi_test_mu_set_sta_gid_and_up>},
    {"pqt_mu_set_trigger_mu_tx",
     {.widths = {8, 32, 32, 32, 32, 32, 32}, .separator = ':'},
     call_with_record<MU_STRUCT_TRIGGER_MU_TX, pqt_wifi_test_mu_trigger_mu_tx>},
};
static constexpr PQT_COMMAND kShow[] = {
    {"pqt_mu_get_init_mcs", {.widths = {32}, .separator = ':'}, call_with_record<le32, show_init_mcs>},
    {"pqt_mu_get_lq", kNone, show_mu_link_quality},
    {"pqt_su_get_lq", kNone, show_su_link_quality},
    {"pqt_mu_get_qd", kByte, call_with_first_value<show_qd_report>},
};
const COMMAND_FILE pqt_mu_cmds{.set = commands_of<kSet>, .show = commands_of<kShow>};
