#include "ql_wifi/txbf/mu_reply.h"

#include "ql_wifi/mcu/cmd_mu.h"

#define PRINT(...) LOG(LOG_BF, LOG_ERROR, __VA_ARGS__)
#define PRINT_PIECE(...) LOG_PIECE(LOG_BF, LOG_ERROR, __VA_ARGS__)

void show_mu_fields(std::span<const MU_FIELDS> fields, const u8 *values)
{
    u32 at = 0;
    for (const MU_FIELDS &field : fields) {
        for (u32 i = 0; i < field.num; i++, at += field.width) {
            if (field.text && field.num == 1)
                PRINT(field.text, get_bits(values, at, field.width));
            else if (field.text)
                PRINT(field.text, i, get_bits(values, at, field.width));
        }
    }
}

static constexpr MU_FIELDS kProfile[] = {
    {8, 1, "mu table index %d"}, {8, 1, "Valid  %d"}, {4, 1, "BAMask %x"}, {4, 1}, {8, 1, "wlanIdx %d"}};
static constexpr MU_FIELDS kGroup[] = {
    {32, 1, "group table index %d"},
    {2, 1, "Number of User  %d"},
    {2, 1, "BW %d"},
    {1, 4, "NS%d  %d"},
    {8, 4, "PFIDUser%d  %d"},
    {8, 1, "SGI  %d"},
    {8, 1, "USED  %d"},
    {8, 1, "DISABLED  %d"},
    {4, 4, "initMCS%d  %d"},
    {4, 4, "dMCS%d  %d"},
};
static constexpr MU_FIELDS kCluster[] = {{8, 1, "Cluster index %d"},
                                         {24, 1},
                                         {32, 2, "GID User Membership Status [%d] = %x"},
                                         {32, 4, "GID User Position [%d] = %x"}};
static constexpr MU_FIELDS kEnabled[] = {{8, 1, "MU enable:%x"}};
static constexpr MU_FIELDS kUsers[] = {{8, 1, "Group user Threshold minimum value: %x"},
                                       {8, 1, "Group user Threshold maximum value: %x"}};
static constexpr MU_FIELDS kStreams[] = {{8, 1, "Group Nss Threshold minimum value: %x"},
                                         {8, 1, "Group Nss Threshold maximum value: %x"}};
static constexpr MU_FIELDS kMinTime[] = {{16, 1, "TxReqMinTime value: %x"}};
static constexpr MU_FIELDS kNssCheck[] = {{8, 1, "SU NSS Check value: %x"}};
static constexpr MU_FIELDS kTxop[] = {{32, 1, "TXOP default value: %x"}};
static constexpr MU_FIELDS kSuLoss[] = {{32, 1, "su loss threshold value: %x"}};
static constexpr MU_FIELDS kMuGain[] = {{32, 1, "mu gain threshold value: %x"}};
static constexpr MU_FIELDS kSecondaryAc[] = {{8, 1, "secondary ac policy value: %x"}};
static constexpr MU_FIELDS kDmcsMask[] = {{8, 1, "group table dmcs mask value: %x"}};
static constexpr MU_FIELDS kSearchCount[] = {{32, 1, "max. group search cnt value: %x"}};
static constexpr MU_FIELDS kStatus[] = {{16, 1, "status: %x"}};
static constexpr MU_FIELDS kTxCounters[] = {
    {16, 1, "mu profile index: %x"},
    {16, 1, "c(n,2) used: %x"},
    {16, 1, "c(n,2) rate down: %x"},
    {16, 1, "c(n,2) delta mcs: %x"},
    {16, 1, "c(n,2) tx fail count: %x"},
    {16, 1, "c(n,2) tx succes count: %x"},
    {16, 1, "c(n,3) used: %x"},
    {16, 1, "c(n,3) rate down: %x"},
    {16, 1, "c(n,3) delta mcs: %x"},
    {16, 1, "c(n,3) tx fail count: %x"},
    {16, 1, "c(n,3) tx succes count: %x"},
    {16, 1, "c(n,4) used: %x"},
    {16, 1, "c(n,4) rate down: %x"},
    {16, 1, "c(n,4) delta mcs: %x"},
    {16, 1, "c(n,4) tx fail count: %x"},
    {16, 1, "c(n,4) tx succes count: %x"},
};

// Values of MU_EVENT_ROW::raw: whether the bytes of a reply are also printed, before or behind its values.
// COUNTED_BYTES_BEHIND: the number of bytes is printed, too.
enum : u8 { NO_BYTES, BYTES_BEFORE, BYTES_BEHIND, COUNTED_BYTES_BEHIND };

struct MU_EVENT_ROW {
    u8 event;
    const char *line, *callback;
    std::span<const MU_FIELDS> fields;
    u8 raw = NO_BYTES;
};
static constexpr MU_EVENT_ROW kEvents[] = {
    {MU_EVENT_MU_ENABLE, "%s: MU_EVENT_MU_ENABLE", "ShowMuEnableCallback", kEnabled, BYTES_BEHIND},
    {MU_EVENT_MUPROFILE_ENTRY, "%s: MU_EVENT_MUPROFILE_ENTRY", "ShowMuProfileCallback", kProfile, COUNTED_BYTES_BEHIND},
    {MU_EVENT_GROUP_TBL_ENTRY, "%s: MU_EVENT_GROUP_TBL_ENTRY", "ShowGroupTblEntryCallback", kGroup, BYTES_BEFORE},
    {MU_EVENT_CLUSTER_TBL_ENTRY, "%s: MU_EVENT_CLUSTER_TBL_ENTRY", "ShowClusterTblEntryCallback", kCluster},
    {MU_EVENT_GROUP_USER_THRESHOLD, "%s: MU_EVENT_GROUP_USER_THRESHOLD", "ShowGroupUserThresholdCallback", kUsers},
    {MU_EVENT_GROUP_NSS_THRESHOLD, "%s: MU_EVENT_GROUP_NSS_THRESHOLD", "ShowGroupNssThresholdCallback", kStreams},
    {MU_EVENT_TXREQ_MIN_TIME, "%s: MU_EVENT_TXREQ_MIN_TIME", "ShowTxReqMinTimeCallback", kMinTime},
    {MU_EVENT_CALC_INIT_MCS, "%s: MU_EVENT_CALC_INIT_MCS", "ShowGroupTblEntryCallback", kGroup, BYTES_BEFORE},
    {MU_EVENT_SU_NSS_CHECK, "%s: MU_EVENT_SU_NSS_CHECK", "ShowSuNssCheckCallback", kNssCheck},
    {MU_EVENT_TXOP_DEFAULT, "%s: MU_EVENT_TXOP_DEFAULT", "ShowTxopDefaultCallback", kTxop},
    {MU_EVENT_SU_LOSS_THRESHOLD, "%s: MU_EVENT_SU_LOSS_THRESHOLD", "ShowSuLossThresholdCallback", kSuLoss},
    {MU_EVENT_MU_GAIN_THRESHOLD, "%s: MU_EVENT_MU_GAIN_THRESHOLD", "ShowMuGainThresholdCallback", kMuGain},
    {MU_EVENT_SECONDARY_AC_POLICY, "%s: MU_EVENT_SECONDARY_AC_POLICY", "ShowSecondaryAcPolicyCallback", kSecondaryAc},
    {MU_EVENT_GROUP_TBL_DMCS_MASK, "%s: MU_EVENT_GROUP_TBL_DMCS_MASK", "ShowGroupTblDmcsMaskCallback", kDmcsMask},
    {MU_EVENT_MAX_GROUP_SEARCH_CNT, "%s: MU_EVENT_MAX_GROUP_SEARCH_CNT", "ShowMaxGroupSearchCntCallback", kSearchCount},
    {MU_EVENT_MUPROFILE_TX_STS_CNT, "%s: MU_EVENT_MUPROFILE_TX_STS_CNT", "ShowMuProfileTxStsCntCallback", kTxCounters},
    {MU_EVENT_STATUS, "%s: MU_EVENT_STATUS", "ShowStatusCallback", kStatus},
    {MU_EVENT_PQT_GET_INIT_MCS, "%s: MU_EVENT_PQT_GET_INIT_MCS", "PqtInitMcsCallback", kInitMcs},
    {MU_EVENT_PQT_GET_LQ, "%s: MU_EVENT_PQT_GET_LQ", "PqtLqCallback", kLqReport},
    {MU_EVENT_PQT_GET_SU_LQ, "%s: MU_EVENT_PQT_GET_SU_LQ", "PqtSuLqCallback", kSuLqReport},
    {MU_EVENT_PQT_GET_QD, "%s: MU_EVENT_PQT_GET_QD", "PqtQdCallback", kQdReport},
    {MU_EVENT_PQT_STATUS, "%s: MU_EVENT_PQT_STATUS", "PqtStatusCallback", kStatus},
};

static const MU_EVENT_ROW *find_mu_event(u32 event)
{
    for (const MU_EVENT_ROW &row : kEvents)
        if (row.event == event)
            return &row;
    return nullptr;
}

static bool has_all_fields(std::span<const u8> values, std::span<const MU_FIELDS> fields)
{
    u32 bits = 0;
    for (const MU_FIELDS &field : fields)
        bits += field.num * field.width;
    return values.size() * 8 >= bits;
}

static void show_reply_bytes(std::span<const u8> reply)
{
    for (const u8 byte : reply)
        PRINT_PIECE("%02x ", byte);
    PRINT_PIECE("\n");
}

static void show_mu_reply(const MU_EVENT_ROW &row, std::span<const u8> reply)
{
    PRINT("#################### %s", row.callback);
    if (row.raw == BYTES_BEFORE) {
        PRINT_PIECE("Resp Payload: ");
        show_reply_bytes(reply);
    }
    show_mu_fields(row.fields, reply.data() + sizeof(le32));
    if (row.raw == COUNTED_BYTES_BEHIND)
        PRINT("rsp payload len %d", reply.size());
    if (row.raw == BYTES_BEHIND)
        PRINT_PIECE("Resp Payload: ");
    if (row.raw == BYTES_BEHIND || row.raw == COUNTED_BYTES_BEHIND)
        show_reply_bytes(reply);
    PRINT("######## END ##########");
}

// Prints the reply to a query, and copies the reply's values for the sender of the query. Returns false if the firmware
// has replied with a status instead of the requested values, or if the reply is invalid.
bool eventDispatcher(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *event = wire_record_at<le32>(reply);
    const MU_EVENT_ROW *row = event ? find_mu_event(*event) : nullptr;
    if (event)
        PRINT("%s: u4EventId = %u, len = %u", __func__, u32(*event), reply.size());
    if (!row)
        return false;

    PRINT(row->line, __func__);
    const bool is_status = row->event == MU_EVENT_STATUS || row->event == MU_EVENT_PQT_STATUS;
    const bool taken = copy_mu_reply_values(row->callback, msg, reply);
    if (!has_all_fields(reply.subspan(sizeof *event), row->fields))
        return false;
    if (taken || is_status)
        show_mu_reply(*row, reply);
    return taken;
}
