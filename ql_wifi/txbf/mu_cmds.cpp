#include "ql_wifi/txbf/mu_cmds.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/txbf/mu_reply.h"

// --- numbers of a command -----------------------------------------------------------------------------------------

bool parse_mu_numbers(const char *text, char separator, std::span<u32> numbers, u32 hex)
{
    for (u32 i = 0; i < numbers.size(); i++) {
        char *end = nullptr;
        if (!text || *text == separator)
            return false;
        numbers[i] = u32(os_str_tol(text, &end, hex >> i & 1 ? 16 : 10));
        if (end == text)
            return false;
        text = *end == separator ? end + 1 : nullptr;
    }
    return true;
}

bool parse_mu_payload(const MU_NUMBERS &row, const char *text, MU_PAYLOAD *payload)
{
    u32 given = 0;
    for (const u8 width : row.widths)
        given += width && !(width & MU_ZERO);
    u32 numbers[MU_VALUE_NUM], values[MU_VALUE_NUM] = {};
    if (!parse_mu_numbers(text, row.separator, {numbers, given}, row.hex))
        return false;

    const u32 *number = numbers;
    for (u32 i = 0; i < MU_VALUE_NUM && row.widths[i]; i++)
        if (!(row.widths[i] & MU_ZERO))
            values[i] = *number++ & (0xFFFFFFFF >> (32 - row.widths[i]));
    if (row.adjust && !row.adjust(values))
        return false;

    os_zero_mem(payload, sizeof *payload);
    u32 at = 0;
    for (u32 i = 0; i < MU_VALUE_NUM && row.widths[i]; i++) {
        const u32 width = row.widths[i] & ~MU_ZERO;
        put_bits(payload->bytes, at, width, values[i]);
        at += width;
    }
    payload->length = at / 8;
    return true;
}

// --- commands -----------------------------------------------------------------------------------------------------

bool run_command_row(VSMP_ADAPTER *pAd, const MU_COMMAND &row, char *text)
{
    if (row.handler)
        return row.handler(pAd, text);
    MU_PAYLOAD payload;
    return parse_mu_payload(row.numbers, text, &payload) &&
           send_mu_mimo_cmd(pAd, row.name, row.request, {payload.bytes, payload.length}) == STATUS_OK;
}

static bool swap_first_two_values(u32 *values)
{
    std::swap(values[0], values[1]);
    return true;
}

static bool check_user_thresholds(u32 *values)
{
    const bool allowed = values[0] >= 2 && values[1] <= 4;
    if (!allowed)
        LOG(LOG_BF, LOG_INFO, "Min < 2 and Max > 4 is NOT allowed");
    return allowed;
}

static bool convert_user_count_to_index(u32 *values)
{
    if (values[0] < 2)
        return false;
    values[0]--;
    return true;
}

template <u32 MOST>
static bool is_first_value_at_most(u32 *values)
{
    return values[0] <= MOST;
}

// Text: "AC_PATTERN_STATIONS_ROUNDS", then the WCID of each station, then the frame length for each station, all
// separated by '_'.
static bool SetTriggerMuTxProc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 head = 4;
    MD_SET_TRIGGER_MU_TX_FRAME frame{};
    u32 numbers[head + 2 * std::size(frame.aucWlanIndexArray)];
    const u32 &stations = numbers[2];
    if (!parse_mu_numbers(text, '_', {numbers, head}) || stations > std::size(frame.aucWlanIndexArray) ||
        !parse_mu_numbers(text, '_', {numbers, head + 2 * stations}))
        return false;

    frame.ucAcIndex = u8(numbers[0]);
    frame.fgIsRandomPattern = u8(numbers[1]);
    frame.u4NumOfSTAs = stations;
    frame.u4Round = numbers[3];
    for (u32 i = 0; i < stations; i++) {
        frame.aucWlanIndexArray[i] = u8(numbers[head + i]);
        frame.au4PayloadLength[i] = numbers[head + stations + i];
    }
    return send_mu_mimo_cmd(pAd, __func__, {CMD_MU_SET_TRIGGER_MU_TX}, frame) == STATUS_OK;
}

static constexpr MU_COMMAND kEnable{"set_mu_enable", "SetMuEnableProc", {CMD_MU_SET_ENABLE}, {{8}}};
bool SetMuEnableProc(VSMP_ADAPTER *pAd, char *value) { return run_command_row(pAd, kEnable, value); }

// clang-format off
static constexpr MU_COMMAND kSet[] = {
    kEnable,
    {"set_mu_profile", "SetMuProfileProc",
     {CMD_MU_SET_MUPROFILE_ENTRY}, {.widths = {8, 8, 4, MU_ZERO | 4, 8}, .hex = 0x04, .adjust = swap_first_two_values}},
    {"set_mu_grouptbl", "SetGroupTblEntryProc",
     {CMD_MU_SET_GROUP_TBL_ENTRY}, {{32, 2, 2, 1, 1, 1, 1, 8, 8, 8, 8, 8, 8, 8, 4, 4, 4, 4, 4, 4, 4, 4}}},
    {"set_mu_clustertbl", "SetClusterTblEntryProc",
     {CMD_MU_SET_CLUSTER_TBL_ENTRY}, {.widths = {32, 32, 32, 32, 32, 32, 32}, .hex = 0x7E}},
    {"set_mu_groupuserthreshold", "SetGroupUserThresholdProc",
     {CMD_MU_SET_GROUP_USER_THRESHOLD}, {.widths = {8, 8}, .adjust = check_user_thresholds}},
    {"set_mu_groupnssthreshold", "SetGroupNssThresholdProc", {CMD_MU_SET_GROUP_NSS_THRESHOLD}, {{8, 8}}},
    {"set_mu_txreqmintime", "SetTxReqMinTimeProc", {CMD_MU_SET_TXREQ_MIN_TIME}, {.widths = {16}, .hex = 0x01}},
    {"set_mu_calcinitmcs", "SetCalculateInitMCSProc", {CMD_MU_SET_CALC_INIT_MCS, 8, MU_EVENT_STATUS}, {{32}}},
    {"set_mu_sunsscheck", "SetSuNssCheckProc", {CMD_MU_SET_SU_NSS_CHECK}, {.widths = {8}, .adjust = is_first_value_at_most<1>}},
    {"set_mu_txopdefault", "SetTxopDefaultProc", {CMD_MU_SET_TXOP_DEFAULT}, {{32}}},
    {"set_mu_sulossthreshold", "SetSuLossThresholdProc", {CMD_MU_SET_SU_LOSS_THRESHOLD}, {{16}}},
    {"set_mu_mugainthreshold", "SetMuGainThresholdProc", {CMD_MU_SET_MU_GAIN_THRESHOLD}, {{16}}},
    {"set_mu_secondaryacpolicy", "SetSecondaryAcPolicyProc", {CMD_MU_SET_SECONDARY_AC_POLICY}, {{16}}},
    {"set_mu_grouptbldmcsmask", "SetGroupTblDmcsMaskProc", {CMD_MU_SET_GROUP_TBL_DMCS_MASK}, {{8}}},
    {"set_mu_maxgroupsearchcnt", "SetMaxGroupSearchCntProc", {CMD_MU_SET_MAX_GROUP_SEARCH_CNT}, {{32}}},
    {"set_mu_send_gid_mgmt_frame", "SetTriggerGIDMgmtFrameProc", {CMD_MU_SET_TRIGGER_GID_MGMT_FRAME}, {{16, 8, 8}}},
    {.keyword = "set_mu_trigger_mutx", .handler = SetTriggerMuTxProc},
    {"set_mu_trigger_degroup", "SetTriggerDegroupProc", {CMD_MU_SET_TRIGGER_DEGROUP}, {{8}}},
    {"set_mu_trigger_group", "SetTriggerGroupProc",
     {CMD_MU_SET_TRIGGER_GROUP}, {.widths = {8}, .adjust = convert_user_count_to_index}},
    {"set_mu_trigger_bbp", "SetTriggerBbpProc", {CMD_MU_SET_TRIGGER_BBP}, {.widths = {16}, .adjust = is_first_value_at_most<2048>}},
    {"set_mu_trigger_sounding", "SetTriggerSndProc", {CMD_MU_SET_TRIGGER_SND}, {{MU_ZERO | 16}}},
};
static constexpr MU_COMMAND kShow[] = {
    {"get_mu_enable", "ShowMuEnableProc", {CMD_MU_GET_ENABLE, 8, MU_EVENT_MU_ENABLE}},
    {"get_mu_profile", "ShowMuProfileProc", {CMD_MU_GET_MUPROFILE_ENTRY, 8, MU_EVENT_MUPROFILE_ENTRY}, {{32}}},
    {"get_mu_grouptbl", "ShowGroupTblEntryProc", {CMD_MU_GET_GROUP_TBL_ENTRY, 20, MU_EVENT_GROUP_TBL_ENTRY}, {{32}}},
    {"get_mu_clustertbl", "ShowClusterTblEntryProc",
     {CMD_MU_GET_CLUSTER_TBL_ENTRY, 32, MU_EVENT_CLUSTER_TBL_ENTRY}, {{32}}},
    {"get_mu_groupuserthreshold", "ShowGroupUserThresholdProc",
     {CMD_MU_GET_GROUP_USER_THRESHOLD, 8, MU_EVENT_GROUP_USER_THRESHOLD}},
    {"get_mu_groupnssthreshold", "ShowGroupNssThresholdProc",
     {CMD_MU_GET_GROUP_NSS_THRESHOLD, 8, MU_EVENT_GROUP_NSS_THRESHOLD}},
    {"get_mu_txreqmintime", "ShowTxReqMinTimeProc", {CMD_MU_GET_TXREQ_MIN_TIME, 8, MU_EVENT_TXREQ_MIN_TIME}},
    {"get_mu_sunsscheck", "ShowSuNssCheckProc", {CMD_MU_GET_SU_NSS_CHECK, 8, MU_EVENT_SU_NSS_CHECK}},
    {"get_mu_calcinitmcs", "ShowCalcInitMCSProc", {CMD_MU_GET_CALC_INIT_MCS, 20, MU_EVENT_CALC_INIT_MCS}, {{32}}},
    {"get_mu_txopdefault", "ShowTxopDefaultProc", {CMD_MU_GET_TXOP_DEFAULT, 8, MU_EVENT_TXOP_DEFAULT}},
    {"get_mu_sulossthreshold", "ShowSuLossThresholdProc",
     {CMD_MU_GET_SU_LOSS_THRESHOLD, 8, MU_EVENT_SU_LOSS_THRESHOLD}},
    {"get_mu_mugainthreshold", "ShowMuGainThresholdProc",
     {CMD_MU_GET_MU_GAIN_THRESHOLD, 8, MU_EVENT_MU_GAIN_THRESHOLD}},
    {"get_mu_secondaryacpolicy", "ShowSecondaryAcPolicyProc",
     {CMD_MU_GET_SECONDARY_AC_POLICY, 8, MU_EVENT_SECONDARY_AC_POLICY}},
    {"get_mu_grouptbldmcsmask", "ShowGroupTblDmcsMaskProc",
     {CMD_MU_GET_GROUP_TBL_DMCS_MASK, 8, MU_EVENT_GROUP_TBL_DMCS_MASK}},
    {"get_mu_maxgroupsearchcnt", "ShowMaxGroupSearchCntProc",
     {CMD_MU_GET_MAX_GROUP_SEARCH_CNT, 8, MU_EVENT_MAX_GROUP_SEARCH_CNT}},
    {"get_mu_txstatus", "ShowMuProfileTxStsCntProc",
     {CMD_MU_GET_MUPROFILE_TX_STS_CNT, 36, MU_EVENT_MUPROFILE_TX_STS_CNT}, {{16}}},
};
// clang-format on
const COMMAND_FILE mu_cmds{.set = commands_of<kSet>, .show = commands_of<kShow>};
