// Private commands that start, end or decline block-ack sessions with stations, or announce a mode of spatial
// multiplexing power save (SMPS).
#include "ql_wifi/embedded/common/block_ack/ba_action.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

constexpr s32 TID_MAX = 7, SMPS_MODE_MAX = 3;

struct PEER_ARG {
    // The station's entry in the station table. Null: the text is invalid, its number is too large, or the table does
    // not contain the address.
    MAC_TABLE_ENTRY *entry;
    u8 number;
};

static PEER_ARG parse_station_and_number(VSMP_ADAPTER *pAd, const char *text, s32 most) // text: "aa:bb:cc:dd:ee:ff-5"
{
    u8 addr[ADDR_LEN];
    const char *rest = parse_colon_mac(text, addr);
    if (!rest || rest[0] != '-' || !rest[1])
        return {};
    const u8 number = u8(os_str_tol(rest + 1, nullptr, 10));
    if (number > most)
        return {};
    LOG(LOG_CFG, LOG_OFF, "\n%pM-%02x\n", addr, number);
    return {MacTableLookup(pAd, addr), number};
}

static bool Set_BASetup_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u16 no_timeout = 0;
    constexpr u32 delay_ms = 100;
    const PEER_ARG peer = parse_station_and_number(pAd, value, TID_MAX);
    if (!peer.entry)
        return false;
    LOG(LOG_CFG, LOG_OFF, "\nSetup BA Session: Tid = %d\n", peer.number);
    BAOriSessionSetUp(pAd, peer.entry, peer.number, no_timeout, delay_ms, TRUE);
    return true;
}

static bool Set_SendSMPSAction_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const PEER_ARG peer = parse_station_and_number(pAd, value, SMPS_MODE_MAX);
    if (!peer.entry)
        return false;
    LOG(LOG_CFG, LOG_OFF, "\nSendSMPSAction SMPS mode = %d\n", peer.number);
    SendSMPSAction(pAd, peer.entry->wcid, peer.number);
    return true;
}

// --- end of sessions ------------------------------------------------------------------------------------------------
struct DIRECTION {
    const char *by_address, *by_wcid;
    void (*tear_down_ba_session)(VSMP_ADAPTER *, u8 wcid, u8 tid);
};
static constexpr DIRECTION kOriginator{
    "\nTear down Ori BA Session: Tid = %d\n", "tear down ori ba,wcid=%d,tid=%d\n\r",
    [](VSMP_ADAPTER *pAd, u8 wcid, u8 tid) { BAOriSessionTearDown(pAd, wcid, tid, FALSE, TRUE); }},
    kRecipient{"\nTear down Rec BA Session: Tid = %d\n", "tear down rec ba,wcid=%d,tid=%d\n\r",
               [](VSMP_ADAPTER *pAd, u8 wcid, u8 tid) { BARecSessionTearDown(pAd, wcid, tid, FALSE); }};

static bool tear_down_ba_session_by_address(VSMP_ADAPTER *pAd, const char *text, const DIRECTION &direction)
{
    const PEER_ARG peer = parse_station_and_number(pAd, text, TID_MAX);
    if (!peer.entry)
        return false;
    LOG(LOG_CFG, LOG_OFF, direction.by_address, peer.number);
    direction.tear_down_ba_session(pAd, peer.entry->wcid, peer.number);
    return true;
}

static bool tear_down_ba_session_by_wcid(VSMP_ADAPTER *pAd, const char *text, const DIRECTION &direction)
{
    s32 numbers[2];
    if (parse_number_list(text, numbers) != 2)
        return false;
    const u8 wcid = u8(numbers[0]), tid = u8(numbers[1]);
    if (tid > TID_MAX) {
        LOG(LOG_CFG, LOG_OFF, "tid=%d is wrong\n\r", tid);
        return false;
    }
    if (wcid >= std::size(pAd->MacTab.Content) || pAd->MacTab.Content[wcid].EntryType == ENTRY_TYPE_FREE) {
        LOG(LOG_CFG, LOG_OFF, "wcid=%d is wrong\n\r", wcid);
        return false;
    }
    LOG(LOG_CFG, LOG_OFF, direction.by_wcid, wcid, tid);
    direction.tear_down_ba_session(pAd, wcid, tid);
    return true;
}

template <const DIRECTION &DIRECTION_OF>
static bool tear_down_ba_session(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 address_and_minus = 18;
    return (std::strlen(value) > address_and_minus ? tear_down_ba_session_by_address
                                                   : tear_down_ba_session_by_wcid)(pAd, value, DIRECTION_OF);
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"BASetup", Set_BASetup_Proc},
    {"BAOriTearDown", tear_down_ba_session<kOriginator>},
    {"BARecTearDown", tear_down_ba_session<kRecipient>},
    {"SendMIMOPS", Set_SendSMPSAction_Proc},
    {"BADecline", run_setting_command<VALUE_ROW{
                      .field = &COMMON_CONFIG::BADecline, .most = 1, .line = "Set_BADecline_Proc::(BADecline=%d)\n"}>},
};
const COMMAND_FILE ba_cmds{.set = kSet};
