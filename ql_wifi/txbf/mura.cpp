#include "ql_wifi/txbf/mura.h"

#include "ql_wifi/txbf/mu_cmds.h"

#include <algorithm>

#define PRINT(...) LOG(LOG_BF, LOG_ERROR, __VA_ARGS__)
#define PRINT_PIECE(...) LOG_PIECE(LOG_BF, LOG_ERROR, __VA_ARGS__)

// --- state of the firmware's rate adaptation ----------------------------------------------------------------------

constexpr u32 SLOT_NUM = 8, GROUP_NUM = 68;

struct MuraState {
    le32 event;
    u8 mobility[SLOT_NUM];
    u8 users, sounding_users, waiting_users, su_space, reserved16[8];
    struct {
        le32 sent[SLOT_NUM], failed[SLOT_NUM];
    } users_of[3]; // counters for groups of two, three and four stations
    u8 error_rate[3][SLOT_NUM];
    u8 wlan_id[SLOT_NUM];
    u8 candidate[SLOT_NUM], groups[SLOT_NUM][GROUP_NUM];
    u8 delta_mcs[SLOT_NUM];
    le16 sounded[SLOT_NUM], not_sounded[SLOT_NUM];
    u8 sounding_fail_rate[SLOT_NUM];
    le32 sounding_time[2], group_time[2];
};
WIRE_SIZE(MuraState, 864);

struct MuraGroup {
    le32 event, reserved4[3], rates, reserved20, low, high, reserved32[3];
};
WIRE_SIZE(MuraGroup, 44);

struct MuraFallback {
    static constexpr u32 MCS_NUM = 10;
    le32 event;
    u8 down_on[MCS_NUM], up_on[MCS_NUM], down_threshold[MCS_NUM], up_threshold[MCS_NUM];
    u8 down_value[MCS_NUM], up_value[MCS_NUM];
    u8 samples[3][MCS_NUM], samples_unit[3]; // for channel widths of 20, 40 and 80 MHz
    u8 reserved97[3];
};
WIRE_SIZE(MuraFallback, 100);

template <class Value>
static void print_mura_slot_values(const char *title, const Value (&list)[SLOT_NUM])
{
    PRINT(title);
    for (const Value value : list)
        PRINT_PIECE(" %3d", u32(value));
    PRINT_PIECE("\n");
}

// The colour shows the number of stations in a group: default for two, red for three, green for four.
static void show_candidate_groups(const u8 (&groups)[GROUP_NUM])
{
    constexpr u32 in_a_line = 20, first_red = 28, first_green = 63;
    for (u32 i = 0; i < GROUP_NUM; i++) {
        if (i % in_a_line == 0)
            PRINT_PIECE(i ? "\n%2d :" : "%2d :", i);
        PRINT_PIECE(i < first_red ? " %3d" : i < first_green ? "\33[31m %3d\33[m" : "\33[32m %3d\33[m", groups[i]);
    }
    PRINT_PIECE("\n");
}

// Returns the time between two timestamps. Either of them may be the later one.
static u32 time_difference(const le32 (&time)[2])
{
    const u32 ahead = time[0] - time[1];
    return std::min(ahead, 0u - ahead);
}

static void show_mura_state(const MuraState &state)
{
    constexpr u8 none = 31;
    constexpr const char *titles[][3] = {
        {"MU-RGA Cn2 Tx Succ Counter :", "MU-RGA Cn2 Tx Fail Counter :", "MU-RGA Cn2 Total Tx PER :"},
        {"MU-RGA Cn3 Tx Succ Counter :", "MU-RGA Cn3 Tx Fail Counter :", "MU-RGA Cn3 Total Tx PER :"},
        {"MU-RGA Cn4 Tx Succ Counter :", "MU-RGA Cn4 Tx Fail Counter :", "MU-RGA Cn4 Total Tx PER :"},
    };
    PRINT("Number of Totally MUser : %2d", state.users);
    PRINT("Number of Sounding MUser : %2d", state.sounding_users);
    PRINT("Number of Waiting MUser : %2d", state.waiting_users);
    PRINT("Number of SU Current Space : %2d", state.su_space);
    print_mura_slot_values("MU-RGA Sounding Candidate WLAN ID List :", state.wlan_id);
    PRINT("MU-RGA Group Entry Candidate List :");
    for (u32 i = 0; i < SLOT_NUM; i++)
        if (state.candidate[i] != none)
            show_candidate_groups(state.groups[i]);
    for (u32 i = 0; i < std::size(titles); i++) {
        print_mura_slot_values(titles[i][0], state.users_of[i].sent);
        print_mura_slot_values(titles[i][1], state.users_of[i].failed);
    }
    for (u32 i = 0; i < std::size(titles); i++)
        print_mura_slot_values(titles[i][2], state.error_rate[i]);
    print_mura_slot_values("MU-RGA Mobility :", state.mobility);
    print_mura_slot_values("MU-RGA Delta MCS Rate :", state.delta_mcs);
    print_mura_slot_values("MU-RGA MU Succ Sounding Counter :", state.sounded);
    print_mura_slot_values("MU-RGA MU Fail Sounding Counter :", state.not_sounded);
    print_mura_slot_values("MU-RGA MU Sounding Fail Rate :", state.sounding_fail_rate);
    PRINT(" Sounding Period : %d ms", time_difference(state.sounding_time));
    PRINT(" Group Period : %d ms", time_difference(state.group_time));
}

static void show_mura_group(const MuraGroup &group)
{
    const u32 low = group.low, high = group.high;
    const auto rate = [&](u32 user) { return (group.rates >> 4 * user & 15) + (low >> (8 + user) & 1 ? 10 : 0); };
    PRINT("MU-RGA Group Entry Information :");
    PRINT(" GPID MNUM ");
    PRINT(" %4d %4d", high >> 5 & 0x7FF, low >> 14 & 3);
    PRINT(" MU0_ID MU1_ID MU2_ID MU3_ID");
    PRINT(" %6d %6d %6d %6d", low >> 16 & 31, low >> 21 & 31, low >> 26 & 31, high & 31);
    PRINT(" RATE0 RATE1 RATE2 RATE3");
    PRINT(" %5d %5d %5d %5d", rate(0), rate(1), rate(2), rate(3));
    if (!(high >> 16 & 1))
        PRINT("No Valid Group Entry");
}

static void show_rate_fallback(const MuraFallback &state)
{
    PRINT("MU-RGA Hardware fallback Information :");
    PRINT(" MCS DnEn DnThres DnValue UpEn UpThres UpValue 20BSamp 40BSamp 80BSamp");
    for (u32 i = 0; i < MuraFallback::MCS_NUM; i++) {
        const auto samples = [&](u32 bw) { return state.samples[bw][i] * state.samples_unit[bw]; };
        PRINT(" %3d %4d %7d %7d %4d %7d %7d %7d %7d %7d", i, state.down_on[i], state.down_threshold[i],
              state.down_value[i], state.up_on[i], state.up_threshold[i], state.up_value[i], samples(0), samples(1),
              samples(2));
    }
}

// --- replies ------------------------------------------------------------------------------------------------------

template <class State, void (*Show)(const State &)>
static bool read_and_print_mura_reply(const char *name, CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *state = wire_record_at<State>(reply);
    if (!copy_mu_reply_values(name, msg, reply) || !state)
        return false;
    Show(*state);
    return true;
}

bool MuraEventDispatcher(CMD_MSG *msg, std::span<const u8> reply)
{
    const auto *event = wire_record_at<le32>(reply);
    if (!event)
        return false;
    PRINT("%s: u4EventId = %u, len = %u", __func__, u32(*event), reply.size());
    switch (*event) {
    case MURA_EVENT_GET_ALGORITHM_STATE:
        return read_and_print_mura_reply<MuraState, show_mura_state>("mura_algorithm_state_callback", msg, reply);
    case MURA_EVENT_GET_ALGORITHM_GROUP_STATE:
        return read_and_print_mura_reply<MuraGroup, show_mura_group>("mura_algorithm_group_state_callback", msg, reply);
    case MURA_EVENT_GET_ALGORITHM_HWFB_STATE:
        return read_and_print_mura_reply<MuraFallback, show_rate_fallback>("mura_algorithm_hwfb_state_callback", msg,
                                                                           reply);
    default:
        return false;
    }
}

// --- commands -----------------------------------------------------------------------------------------------------

static constexpr MU_REQUEST mura_request(u8 id, u16 reply = 0, u8 event = 0)
{
    return {.id = id, .reply = reply, .event = event, .ext = EXT_CMD_ID_MURA_CTRL};
}

void SetMuraPlatformTypeProc(VSMP_ADAPTER *pAd)
{
    constexpr u8 access_point[sizeof(le32)] = {};
    // Fails only if there is no memory for the command. The firmware then keeps its platform type.
    ignore_failure(send_mu_mimo_cmd(pAd, __func__, mura_request(CMD_MURA_SET_PLATFORM_TYPE), access_point));
}

static constexpr MU_COMMAND kTest{
    "mura_algorithm_test", "SetMuraTestAlgorithmProc", mura_request(CMD_MURA_SET_TEST_ALGORITHM), {{16}}};

static bool SetMuraTestAlgorithmInit(VSMP_ADAPTER *pAd, char *text)
{
    char first[] = "1";
    u32 number;
    if (!parse_mu_numbers(text, '-', {&number, 1}))
        return false;
    return number == 0 ? run_command_row(pAd, kTest, first) : true;
}

// Text: "USERS-X-WLAN0-RATE0-WLAN1-RATE1...". The firmware gets X (0 to 3) unchanged. With USERS = 1, the text has no
// numbers for WLAN and RATE.
static bool SetMuraFixedGroupRateProc(VSMP_ADAPTER *pAd, char *text)
{
    constexpr u32 head = 2, most_users = 4, rate_offset = 10;
    u32 numbers[head + 2 * most_users];
    const u32 &users = numbers[0];
    if (!parse_mu_numbers(text, '-', {numbers, head}) || users == 0 || users > most_users)
        return false;
    const u32 described = users == 1 ? 0 : users;
    if (!parse_mu_numbers(text, '-', {numbers, head + 2 * described}))
        return false;

    u8 payload[7] = {u8((users - 1) | (numbers[1] & 3) << 2)};
    for (u32 i = 0; i < described; i++) {
        const u32 wlan = numbers[head + 2 * i], rate = numbers[head + 2 * i + 1];
        const bool is_high = rate > rate_offset;
        payload[0] |= u8(is_high << (4 + i));
        payload[1 + i] = u8(wlan);
        payload[5 + i / 2] |= u8(((is_high ? rate - rate_offset : rate) & 15) << 4 * (i % 2));
    }
    return send_mu_mimo_cmd(pAd, __func__, mura_request(CMD_MURA_SET_FIXED_GROUP_RATE), payload) == STATUS_OK;
}

static bool set_flag_if_next_is_zero(u32 *values)
{
    values[0] = values[1] == 0;
    return true;
}

// Text: "1" for the algorithm's state, "2-GROUP" for the state of a group, "3" for the rate fallback.
static bool GetMuraMonitorStateProc(VSMP_ADAPTER *pAd, char *text)
{
    static constexpr MU_REQUEST state = mura_request(CMD_MURA_GET_ALGORITHM_STATE, sizeof(MuraState),
                                                     MURA_EVENT_GET_ALGORITHM_STATE),
                                group = mura_request(CMD_MURA_GET_ALGORITHM_GROUP_STATE, sizeof(MuraGroup),
                                                     MURA_EVENT_GET_ALGORITHM_GROUP_STATE),
                                fallback = mura_request(CMD_MURA_GET_ALGORITHM_HWFB_STATE, sizeof(MuraFallback),
                                                        MURA_EVENT_GET_ALGORITHM_HWFB_STATE);
    u32 numbers[2];
    if (!parse_mu_numbers(text, '-', {numbers, 1}))
        return false;
    switch (numbers[0]) {
    case 1:
        return send_mu_mimo_cmd(pAd, __func__, state) == STATUS_OK;
    case 2:
        return parse_mu_numbers(text, '-', numbers) && numbers[1] < GROUP_NUM &&
               send_mu_mimo_cmd(pAd, __func__, group, le32(numbers[1])) == STATUS_OK;
    case 3:
        return send_mu_mimo_cmd(pAd, __func__, fallback) == STATUS_OK;
    default:
        return true;
    }
}

static constexpr MU_COMMAND kSet[] = {
    kTest,
    {"mura_periodic_sounding", "SetMuraPeriodicSndProc", mura_request(CMD_MURA_SET_PERIODIC_SND), {{MU_ZERO | 16}}},
    {.keyword = "mura_algorithm_init", .handler = SetMuraTestAlgorithmInit},
    {"mura_algorithm_fixed", "SetMuraFixedRateProc", mura_request(CMD_MURA_SET_FIXED_RATE), {{8}}},
    {.keyword = "mura_algorithm_fixed_group", .handler = SetMuraFixedGroupRateProc},
    {"mura_sounding_fixed_param",
     "SetMuraFixedSndParamProc",
     mura_request(CMD_MURA_SET_FIXED_SND_PARAM),
     {.widths = {MU_ZERO | 8, 8, 8, 8, 8}, .separator = '-', .adjust = set_flag_if_next_is_zero}},
    {"mura_disabe_CN3_CN4",
     "SetMuraDisableCN3CN4Proc",
     mura_request(CMD_MURA_SET_DISABLE_CN3_CN4),
     {{8, MU_ZERO | 24}}},
};
static constexpr MU_COMMAND kShow[] = {{.keyword = "mura_algorithm_monitor", .handler = GetMuraMonitorStateProc}};
const COMMAND_FILE mura_cmds{.set = commands_of<kSet>, .show = commands_of<kShow>};
