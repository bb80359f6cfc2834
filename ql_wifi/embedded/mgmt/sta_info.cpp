#include "ql_wifi/embedded/mgmt/sta_info.h"

#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/commands/cmd_args.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

#define PRINT(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

constexpr u32 FILTER_AP = 2, FILTER_ALL = 0;
constexpr u32 REG_PAUSED_STATIONS = 0x8360; // four registers, with one bit for each WCID
constexpr char HIGHLIGHT[] = "\033[1;31m", HIGHLIGHT_END[] = "\033[0m";

// --- rates ----------------------------------------------------------------------------------------------------------
TX_RATE_WORD last_rx_rate(const MAC_TABLE_ENTRY &entry)
{
    TX_RATE_WORD rate = rate_word_from_bits(rx_vector_rate(entry.LastRxRateWords));
    const u8 code = rate.MCS;
    if (rate.MODE == MODE_CCK)
        rate.MCS = code < 8 ? code & 3 : 0;
    else if (rate.MODE == MODE_OFDM)
        rate.MCS = code >= 8 && code < 16 ? getLegacyOFDMMCSIndex(code) : 0;
    return rate;
}

// --- filter for entries ---------------------------------------------------------------------------------------------
bool matches_entry_filter(const MAC_TABLE_ENTRY &entry, u32 filter)
{
    if (filter == FILTER_ALL)
        return entry.EntryType != ENTRY_TYPE_FREE;
    return entry.EntryType == filter && (filter != ENTRY_TYPE_STA_CLIENT || entry.Sst == SST_ASSOC);
}

// Calls "show" for each wanted entry, with the rate of the last frame sent to it. Stops when "show" returns false.
// Leaves out an entry that passes to another station while the firmware is asked for the rate.
template <class Wanted, class Show>
void for_each_entry_and_tx_rate(VSMP_ADAPTER *pAd, const Wanted &wanted, const Show &show)
{
    LastTxRates rates{pAd};
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (!wanted(entry))
            continue;
        u8 addr[ADDR_LEN];
        os_move_mem(addr, entry.Addr, ADDR_LEN);
        const TX_RATE_WORD rate = rates.query_rate_and_update_counters(entry);
        if (wanted(entry) && std::memcmp(addr, entry.Addr, ADDR_LEN) == 0 && !show(entry, rate))
            return;
    }
}

u32 tx_success_percent(const MAC_TABLE_ENTRY &entry)
{
    const u64 sent = entry.AirTxCount, failed = std::min(entry.AirTxFailCount, sent);
    return sent ? u32(div64_u64((sent - failed) * 100, sent)) : 0;
}

// --- station table for user programs --------------------------------------------------------------------------------
constexpr u32 MAC_TABLE_REPORT_MAX = 75;

struct MAC_TABLE_REPORT_ENTRY {
    u8 BssIndex, Addr[ADDR_LEN], Aid, PowerSave, MimoPowerSave;
    s8 Rssi[3];
    u8 reserved13[3];
    le32 ConnectSeconds;
    le16 TxRate;
    u8 reserved22[2];
    le32 RxRate;
    u8 reserved28[12];
};
WIRE_SIZE(MAC_TABLE_REPORT_ENTRY, 40);

struct MAC_TABLE_REPORT {
    le32 Num;
    MAC_TABLE_REPORT_ENTRY Entry[MAC_TABLE_REPORT_MAX];
};
WIRE_SIZE(MAC_TABLE_REPORT, 3004);

void fill_station_table_for_user(VSMP_ADAPTER *pAd, MAC_TABLE_REPORT *report, bool with_rx)
{
    const auto wanted = [](const MAC_TABLE_ENTRY &entry) { return matches_entry_filter(entry, ENTRY_TYPE_STA_CLIENT); };
    u32 num = 0;
    for_each_entry_and_tx_rate(pAd, wanted, [&](const MAC_TABLE_ENTRY &entry, TX_RATE_WORD rate) {
        MAC_TABLE_REPORT_ENTRY &out = report->Entry[num++];
        out.BssIndex = entry.func_tb_idx;
        os_move_mem(out.Addr, entry.Addr, ADDR_LEN);
        out.Aid = u8(entry.Aid);
        out.MimoPowerSave = entry.MmpsMode; // PowerSave stays 0, because the chip handles power save
        os_move_mem(out.Rssi, entry.AvgRssi, sizeof out.Rssi);
        out.ConnectSeconds = entry.ConnectSeconds;
        out.TxRate = rate_bits(rate);
        if (with_rx)
            out.RxRate = rx_vector_rate(entry.LastRxRateWords);
        return num < MAC_TABLE_REPORT_MAX;
    });
    report->Num = num;
}

// Copies the whole report, even if the caller has declared a shorter buffer: existing tools declare the length of their
// request instead.
int copy_station_table_to_user(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req, bool with_rx, const char *caller)
{
    auto *report = os_alloc_zeroed<MAC_TABLE_REPORT>(pAd);
    if (!report) {
        LOG(LOG_CFG, LOG_ERROR, "%s: Allocate memory fail!!!\n", caller);
        return -T_ENOMEM;
    }
    fill_station_table_for_user(pAd, report, with_rx);
    const bool copied = copy_to_user(req->pointer, report, sizeof *report);
    if (copied)
        req->length = sizeof *report;
    else
        LOG(LOG_CFG, LOG_TRACE, "%s: copy_to_user() fail\n", caller);
    os_free_mem(report);
    return copied ? 0 : -T_EFAULT;
}

void log_station_table(VSMP_ADAPTER *pAd)
{
#define TRACE(...) LOG_PIECE(LOG_CFG, LOG_TRACE, __VA_ARGS__)
    if (!log_wanted(LOG_CFG, LOG_TRACE))
        return;
    TRACE("\n%-14s%-4s%-4s%-4s%-4s%-6s%-6s%-10s%-10s%-10s\n", "MAC", "AP", "AID", "PSM", "AUTH", "CTxR", "LTxR", "LDT",
          "RxB", "TxB");
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        const u8 *a = entry.Addr;
        if (!matches_entry_filter(entry, ENTRY_TYPE_STA_CLIENT))
            continue;
        TRACE("%02x%02x%02x%02x%02x%02x  %-4d%-4d%-4d%-4d", a[0], a[1], a[2], a[3], a[4], a[5], entry.func_tb_idx,
              entry.Aid, 0, entry.AuthState);
        TRACE("%-6d%-6d%-10d%-10d%-10d\n", RateIdToMbps(pAd->MacTab.tr_entry[wcid].CurrTxRate), 0, 0, 0, 0);
    }
}

int VSMPIoctlGetMacTable(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    const int status = copy_station_table_to_user(pAd, call.req, false, __func__);
    if (status == 0)
        log_station_table(pAd);
    return status;
}

int VSMPIoctlGetMacTableStaInfo(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return copy_station_table_to_user(pAd, call.req, true, __func__);
}

// --- command "stainfo" ----------------------------------------------------------------------------------------------
struct Listing { // counts and WCIDs for the summary below the list of stations
    u32 stations, links, repeater_clients;
    // bit n: WCID n is a station of this BSS, or a repeater client of this link
    u32 of_bss[MAX_MBSSID_NUM][4], of_link[MAX_APCLI_NUM][4];
};

void count_listed_peer(Listing &all, const MAC_TABLE_ENTRY &entry)
{
    const WDEV &wdev = *entry.wdev;
    all.stations += entry.EntryType == ENTRY_TYPE_STA_CLIENT;
    all.links += entry.EntryType == ENTRY_TYPE_APCLI_ROOT;
    all.repeater_clients += entry.EntryType == ENTRY_TYPE_REPEATER_CLI;
    if (entry.EntryType == ENTRY_TYPE_STA_CLIENT && u32(wdev.wdev_idx) < MAX_MBSSID_NUM)
        OS_SET_BIT(entry.wcid, all.of_bss[wdev.wdev_idx]);
    if (entry.EntryType == ENTRY_TYPE_REPEATER_CLI && wdev.func_idx < MAX_APCLI_NUM)
        OS_SET_BIT(entry.wcid, all.of_link[wdev.func_idx]);
}

void print_rate_and_failure_columns(const MAC_TABLE_ENTRY &entry, TX_RATE_WORD tx, bool adapted)
{
    u32 tx_rate = rate_mbps(entry.HTPhyMode), rx_rate = 0;
    if (adapted) {
        const TX_RATE_WORD rx = last_rx_rate(entry);
        tx_rate = rate_mbps(tx);
        rx_rate = rate_mbps(rx);
        PRINT("%-12s", SHORT_TEXT("%s/%s", get_phymode_str(tx.MODE), get_phymode_str(rx.MODE)).text);
        PRINT("%-9s", SHORT_TEXT("%s/%s", get_bw_str(tx.BW), get_bw_str(rx.BW)).text);
        PRINT("%-12s", SHORT_TEXT("%s/%s", mcs_text(tx).text, mcs_text(rx).text).text);
        PRINT("%-9s", SHORT_TEXT("%d/%d", tx.ShortGI, rx.ShortGI).text);
        PRINT("%-10s", SHORT_TEXT("%d/%d", tx.STBC, rx.STBC).text);
    } else {
        const TX_RATE_WORD own = entry.HTPhyMode;
        PRINT("%-12s%-9s%-12s%-9d%-10d", get_phymode_str(own.MODE), get_bw_str(own.BW), mcs_text(own).text, own.ShortGI,
              own.STBC);
    }
    // column "Idle": seconds until the station is removed, if it stays inactive
    PRINT("%-7d", s32(entry.StaIdleTimeout - entry.IdleSeconds));
    PRINT("%-10s", SHORT_TEXT("%d/%d", tx_rate, rx_rate).text);
    PRINT("%-10d, %d, %d%%\n", entry.AirTxFailCount, entry.AirTxCount, tx_success_percent(entry));
}

void print_station_row(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, TX_RATE_WORD tx, bool sleeps)
{
    const HT_OPERATION *operation = wlan_operate_get_addht(entry.wdev);
    const TX_RATE_WORD max = entry.MaxHTPhyMode;
    const u8 *a = entry.Addr;
    const s8 *rssi = entry.AvgRssi;
    const bool marked = std::memcmp(a, pAd->MonitorAddr, ADDR_LEN) == 0;
    PRINT("HT Operating Mode : %d\n", operation ? operation->Info2 & 3 : 0);
    PRINT("\n");
    PRINT("%s%pMU  %s", marked ? HIGHLIGHT : "", a, marked ? HIGHLIGHT_END : "");
    PRINT("%-6x%-5d%-4d%-4d%-4d%-7d", entry.EntryType, entry.Aid, entry.func_tb_idx, sleeps,
          (entry.CapFlags & STA_CAP_WMM) != 0, entry.MmpsMode);
    PRINT("%-20s", SHORT_TEXT("%d/%d/%d/%d", rssi[0], rssi[1], rssi[2], rssi[3]).text);
    print_rate_and_failure_columns(entry, tx, pAd->chipCap.fw_rate_adapt == 1 && entry.fgAutoTxRateSwitch == 1);
    PRINT("%69s%-12s%-9s%-12s%-9d%-10d%-7s%-10d", "MaxCap:", get_phymode_str(max.MODE), get_bw_str(max.BW),
          mcs_text(max).text, max.ShortGI, max.STBC, "-", rate_mbps(max));
    PRINT("%20s%-10d%20s%-10s", "HTC_ICVErr:", entry.HTC_ICVErrCnt,
          "HTC_AAD_OM_Force:", entry.HTC_AAD_OM_Force ? "YES" : "NO");
    PRINT("  wdev%d\n\n", entry.wdev->wdev_idx);
}

void print_repeater_client_wcids(VSMP_ADAPTER *pAd, u8 wcid)
{
    const REPT_CLI_ENTRY *client = find_repeater_client_by_wcid(pAd, wcid);
    if (!client)
        return;
    const MAC_TABLE_ENTRY *station = MacTableLookup(pAd, client->RealMac);
    if (station)
        PRINT("(%d<-%d) ", wcid, station->wcid);
    else
        PRINT("(%d<-Eth) ", wcid);
}

void print_stainfo_summary(VSMP_ADAPTER *pAd, const Listing &all)
{
    PRINT("sta_cnt=%d\n\r", all.stations);
    PRINT("apcli_cnt=%d\n\r", all.links);
    PRINT("rept_cnt=%d\n\r", all.repeater_clients);
    PRINT("oui_mgroup=%d\n\r", pAd->MacTab.MGroupNum);
    PRINT("repeater_wcid_error_cnt=%d\n\r", pAd->repeater_wcid_error_cnt);
    PRINT("repeater_bm_wcid_error_cnt=%d\n\r", pAd->repeater_bm_wcid_error_cnt);
    PRINT("HTC_ICV_Err_TH=%d\n\r", pAd->CommonCfg.HTC_ICV_Err_TH);
    for (u32 bss = 0; bss < pAd->ApCfg.BssidNum; bss++) {
        PRINT("\n\rvn[%d]", bss);
        for (u32 wcid = 0; wcid < MAX_LEN_OF_MAC_TABLE; wcid++)
            if (OS_TEST_BIT(wcid, all.of_bss[bss]))
                PRINT("%d ", wcid);
    }
    PRINT("\n");
    for (u32 link = 0; link < MAX_APCLI_NUM; link++) {
        PRINT("\n\rapcli[%d]", link);
        for (u32 wcid = 0; wcid < MAX_LEN_OF_MAC_TABLE; wcid++)
            if (OS_TEST_BIT(wcid, all.of_link[link]))
                print_repeater_client_wcids(pAd, u8(wcid));
    }
    PRINT("\n");
}

bool Show_MacTable_Proc(VSMP_ADAPTER *pAd, char *arg)
{
    PRINT("%s(): arg=%s\n", __func__, arg ? arg : "");
    const u32 filter = parse_entry_filter(arg);
    PRINT("Dump MacTable entries info, EntType=0x%x\n\n", filter);

    const u8 band = band_of_request(pAd);
    u32 sleepers[4];
    read_sleeping_stations(pAd, sleepers);
    PRINT("\n%-19s%-6s%-5s%-4s%-4s%-4s%-7s%-20s%-12s%-9s%-12s%-9s%-10s%-7s%-10s\n", "MAC", "MODE", "AID", "BSS", "PSM",
          "WMM", "MIMOPS", "RSSI0/1/2/3", "PhMd(T/R)", "BW(T/R)", "MCS(T/R)", "SGI(T/R)", "STBC(T/R)", "Idle",
          "Rate(T/R)");

    Listing all{};
    const auto wanted = [=](const MAC_TABLE_ENTRY &entry) {
        return matches_entry_filter(entry, filter) && entry.wdev && HcGetBandByWdev(entry.wdev) == band;
    };
    for_each_entry_and_tx_rate(pAd, wanted, [&](const MAC_TABLE_ENTRY &entry, TX_RATE_WORD tx) {
        count_listed_peer(all, entry);
        print_station_row(pAd, entry, tx, OS_TEST_BIT(entry.wcid, sleepers));
        return true;
    });
    print_stainfo_summary(pAd, all);
    return true;
}

// --- command "peerinfo" ---------------------------------------------------------------------------------------------
void print_peer_details(const MAC_TABLE_ENTRY &entry)
{
    const TX_RATE_WORD max = entry.MaxHTPhyMode, own = entry.HTPhyMode;
    const s8 *rssi = entry.AvgRssi;
    PRINT("\nEntryType : %d\n", entry.EntryType);
    PRINT("Entry Capability:\n\tPhyMode:%-10s\n", get_phymode_str(max.MODE));
    PRINT("\tBW:%-6s\n\tDataRate: \n", get_bw_str(max.BW));
    PRINT(max.MODE >= MODE_VHT ? "%s" : " %-6s", mcs_text(max).text);
    PRINT(" %-6d %-6d\n", max.ShortGI, max.STBC);

    PRINT("Entry Operation Features\n");
    PRINT("\t%-4s%-4s%-4s%-4s%-8s%-7s%-7s%-7s%-10s%-6s%-6s%-6s%-6s%-7s%-7s\n", "AID", "BSS", "PSM", "WMM", "MIMOPS",
          "RSSI0", "RSSI1", "RSSI2", "PhMd", "BW", "MCS", "SGI", "STBC", "Idle", "Rate");
    PRINT("\t%-4d%-4d%-4d%-4d%-8d", entry.Aid, entry.func_tb_idx, 0, (entry.CapFlags & STA_CAP_WMM) != 0,
          entry.MmpsMode);
    PRINT("%-7d%-7d%-7d%-10s%-6s", rssi[0], rssi[1], rssi[2], get_phymode_str(own.MODE), get_bw_str(own.BW));
    PRINT(own.MODE >= MODE_VHT ? "%s" : "%-6s", mcs_text(own).text);
    PRINT("%-6d%-6d%-7d%-7d", own.ShortGI, own.STBC, s32(entry.StaIdleTimeout - entry.IdleSeconds), rate_mbps(own));
    PRINT("%-10d, %d, %d%%\n\n", entry.AirTxFailCount, entry.AirTxCount, tx_success_percent(entry));
}

void print_tx_queues(const TR_ENTRY &peer)
{
    struct {
        u32 count;
        const void *head, *tail;
    } queue[4];
    {
        BhOff together; // disables softirqs, so that all queues are read at the same moment
        for (u32 i = 0; i < std::size(queue); i++)
            queue[i] = {peer.tx_queue[i].Number, peer.tx_queue[i].head, peer.tx_queue[i].tail};
    }
    PRINT("\t%-6s%-6s%-6s%-6s%-6s%-6s%-6s\n", "TxQId", "PktNum", "QHead", "QTail", "EnQCap", "DeQCap", "PktSeq");
    for (u32 ac = 0; ac < 4; ac++)
        PRINT("\t%d %6d  %p  %6p %d %d %d\n", ac, queue[ac].count, queue[ac].head, queue[ac].tail, peer.enq_cap,
              peer.deq_cap, peer.TxSeq[ac]);
    PRINT("\tpsQ %6d  %p  %p %d %d  NoQ:%d\n", 0, nullptr, nullptr, peer.enq_cap, peer.deq_cap, peer.NonQosDataSeq);
    PRINT("\n");
}

// Reads a MAC address, and prints each part of it. False: the text is not a MAC address.
bool parse_and_print_peer_address(char *text, u8 (&address)[ADDR_LEN], const char *caller)
{
    char *pieces[ADDR_LEN + 1];
    const u32 num = split_text(text, ":", pieces);
    for (u32 i = 0; i < num; i++) {
        PRINT("%s(): token(len=%zu) =%s\n", caller, std::strlen(pieces[i]), pieces[i]);
        if (i == ADDR_LEN || read_hex_bytes(pieces[i], {&address[i], 1}) != 1)
            return false;
    }
    PRINT("%s(): i= %d\n", caller, num);
    return num == ADDR_LEN;
}

bool show_stainfo_proc(VSMP_ADAPTER *pAd, char *arg)
{
    if (!arg)
        return false;
    PRINT("%s(): Input string=%s\n", __func__, arg);
    u8 a[ADDR_LEN];
    if (!parse_and_print_peer_address(arg, a, __func__))
        return false;
    PRINT("\nAddr %pM\n", a);
    const MAC_TABLE_ENTRY *entry = MacTableLookup(pAd, a);
    if (entry) {
        LastTxRates{pAd}.query_rate_and_update_counters(*entry);
        entry = MacTableLookup(pAd, a);
    }
    if (!entry)
        return false;
    if (entry->EntryType == ENTRY_TYPE_FREE) {
        PRINT("Invalid MAC address!\n");
        return false;
    }
    print_peer_details(*entry);
    ASSERT_TEXT(entry->wcid <= HcGetMaxStaNum(pAd), "pEntry->wcid <= GET_MAX_UCAST_NUM(pAd)");

    const TR_ENTRY &peer = pAd->MacTab.tr_entry[entry->wcid];
    PRINT("Entry TxRx Info\n\tEntryType : %d\n", peer.EntryType);
    PRINT("\tHookingWdev : %p\n", static_cast<const void *>(peer.wdev));
    PRINT("\tIndexing : FuncTd=%d, WCID=%d\n", peer.func_tb_idx, peer.wcid);
    PRINT("Entry TxRx Features\n\tIsCached, PortSecured, PsMode, LockTx, VndAth\n");
    PRINT("\t%d\t%d\t%d\t%d\t%d\n", peer.isCached, peer.PortSecured, peer.PsMode, peer.LockEntryTx,
          peer.bIAmBadAtheros);
    print_tx_queues(peer);
    return true;
}

// --- command "connStatus" -------------------------------------------------------------------------------------------
// True: the entry belongs to the repeater client of the host that the output highlights (MonitorAddr).
bool is_highlighted_repeater_client(const VSMP_ADAPTER *pAd, u8 wcid)
{
    const REPT_CLI_ENTRY *client = find_repeater_client_by_wcid(pAd, wcid);
    return client && os_equal_mem(client->RealMac, pAd->MonitorAddr, ADDR_LEN);
}

// Prints the root access points to which a link and its repeater clients are connected. False: there are none.
bool print_connected_root_aps(VSMP_ADAPTER *pAd, const APCLI_ENTRY &link)
{
    bool printed = false;
    for (u32 wcid = 0; link.CtrlState == APCLI_LINK_CONNECTED && link.SsidLen && wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &root = pAd->MacTab.Content[wcid];
        if (!is_root_ap(&root) || root.Sst != SST_ASSOC || root.wdev != &link.wdev ||
            pAd->MacTab.tr_entry[root.tr_tb_idx].PortSecured != PORT_SECURED)
            continue;
        printed = true;
        if (root.EntryType == ENTRY_TYPE_APCLI_ROOT) {
            PRINT("ApCli%d         Connected AP : %pMU   SSID:%s\n", link.ifIndex, root.Addr, link.Ssid);
            continue;
        }
        const bool marked = is_highlighted_repeater_client(pAd, u8(wcid));
        PRINT("%s", marked ? HIGHLIGHT : "");
        PRINT("Rept[wcid=%-3d] Connected AP : %pMU   SSID:%s\n", wcid, root.Addr, link.Ssid);
        PRINT("%s", marked ? HIGHLIGHT_END : "");
    }
    return printed;
}

bool VSMPIoctlConnStatus(VSMP_ADAPTER *pAd, char *)
{
    constexpr char rule[] = "=============================================================";
    const APCLI_ENTRY *link = link_of_request(pAd);
    LOG(LOG_CFG, LOG_TRACE, "==>%s\n", __func__);
    if (!link)
        return false;
    PRINT("%s\n", rule);
    if (!print_connected_root_aps(pAd, *link))
        PRINT("ApCli%d Connected AP : Disconnect\n", link->ifIndex);
    PRINT("ApCli%d CliLinkMap vn:", link->ifIndex);
    for (u32 bss = 0; bss < pAd->ApCfg.BssidNum && bss < MAX_MBSSID_NUM; bss++)
        if (pAd->CliLinkMap[bss].pCliWdev == &link->wdev)
            PRINT("%d ", bss);
    PRINT("\n\r");
    PRINT("Ignore repeater MAC address\n\r");
    for (const REPT_IGNORE_ENTRY &entry : pAd->ReptIgnore)
        if (entry.Valid)
            PRINT("[%d]%pMU\n\r", entry.Idx, entry.MacAddr);
    PRINT("\n\r");
    PRINT("%s\n", rule);
    LOG(LOG_CFG, LOG_TRACE, "<==%s\n", __func__);
    return true;
}

} // namespace

TX_RATE_WORD LastTxRates::query_rate_and_update_counters(const MAC_TABLE_ENTRY &entry)
{
    TX_STATISTIC reply;
    os_zero_mem(&reply, sizeof reply);
    // The first entry (WCID 0) is a group entry. For WCID 0, the firmware would return how many frames were sent to all
    // stations since the last such request. Only update_tx_totals() may send this request, because it adds the number
    // to its totals.
    if (entry.EntryType & ENTRY_CAT_MCAST)
        return entry.HTPhyMode;
    has_no_response = has_no_response || query_and_add_tx_statistic(pAd, TX_STATISTIC_COUNTS | TX_STATISTIC_RATE,
                                                                    entry.wcid, &reply) != STATUS_OK;
    return has_no_response ? TX_RATE_WORD(entry.HTPhyMode) : rate_from_statistic(reply.last_rate);
}

u16 VSMPGetLastTxRate(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *entry)
{
    return rate_bits(LastTxRates{pAd}.query_rate_and_update_counters(*entry));
}

u32 parse_entry_filter(const char *arg)
{
    if (!arg || !*arg || strcasecmp(arg, "sta") == 0)
        return ENTRY_TYPE_STA_CLIENT;
    return strcasecmp(arg, "ap") == 0 ? FILTER_AP : FILTER_ALL;
}

void read_sleeping_stations(VSMP_ADAPTER *pAd, u32 (&bitmap)[4])
{
    for (u32 i = 0; i < std::size(bitmap); i++)
        bitmap[i] = reg_read(pAd, REG_PAUSED_STATIONS + 4 * i);
}

static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"stainfo", Show_MacTable_Proc},
    {"peerinfo", show_stainfo_proc},
    {"connStatus", VSMPIoctlConnStatus},
};
static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_GET_MAC_TABLE, VSMPIoctlGetMacTable},
    {CMD_VSPRIV_IOCTL_GET_MAC_TABLE_STAINFO, VSMPIoctlGetMacTableStaInfo},
};
const COMMAND_FILE sta_info_cmds{.show = kShow, .codes = kCodes};
