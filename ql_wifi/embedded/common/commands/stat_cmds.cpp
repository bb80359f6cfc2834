// Private commands that log traffic statistics: "stat", "stat_reset" and "stacountinfo".
#include "ql_wifi/embedded/ap/client/ap_repeater.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>
#include <numeric>

namespace {

#define PRINT_ALWAYS(...) log_args<log_piece>(LOG_ANY, LOG_OFF, __VA_ARGS__)

// --- command "stat" -------------------------------------------------------------------------------------------------
struct CounterRow {
    const char *text;
    u64 MacCounters::*counter; // null: this chip does not count these events
};
constexpr CounterRow kCounters[] = {
    {"MulticastTransmittedFrameCount = %d\n", &MacCounters::MulticastTransmittedFrameCount},
    {"FailedCount = %d\n", &MacCounters::TxFailCount},
    {"RetryCount = %d\n", nullptr},
    {"MultipleRetryCount = %d\n", nullptr},
    {"RTSSuccessCount = %d\n", nullptr},
    {"RTSFailureCount = %d\n", nullptr},
    {"ACKFailureCount = %d\n", nullptr},
    {"FrameDuplicateCount = %d\n", &MacCounters::FrameDuplicateCount},
    {"ReceivedFragmentCount = %d\n", &MacCounters::ReceivedFragmentCount},
    {"MulticastReceivedFrameCount = %d\n", &MacCounters::MulticastReceivedFrameCount},
    {"Rx drop due to out of resource  = %ld\n", &MacCounters::RxNoResource},
    {"RealFcsErrCount = %d\n", &MacCounters::RealFcsErrCount},
    {"TransmittedFrameCount = %d\n", &MacCounters::TxSuccessCount},
    {"WEPUndecryptableCount = %d\n", &MacCounters::WEPUndecryptableCount},
};

void print_mac_counters(const VSMP_ADAPTER *pAd)
{
    const MacCounters &counters = *pAd;
    PRINT_ALWAYS("TransmittedFragmentCount = %lld\n",
                 u32(counters.TxSuccessCount) + counters.MulticastTransmittedFrameCount);
    for (const CounterRow &row : kCounters)
        PRINT_ALWAYS(row.text, row.counter ? u32(counters.*row.counter) : 0);
}

void DisplayTxAgg(VSMP_ADAPTER *pAd)
{
    u32 counts[10] = {}; // [0] + [1]: number of all aggregates. [n + 1]: number of aggregates with n frames, 1 to 8
    AsicReadAggCnt(pAd, counts, u32(std::size(counts)));
    const u64 total = u64(counts[0]) + counts[1];
    for (u32 n = 1; total && n <= 8; n++)
        LOG(LOG_CFG, LOG_OFF, "\t%d MPDU=%ld (%ld%%)\n", n, counts[n + 1], div64_u64(counts[n + 1] * u64(100), total));
    PRINT_ALWAYS("====================\n");
}

bool is_associated_station(const MAC_TABLE_ENTRY &entry)
{
    return entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.Sst == SST_ASSOC;
}

// Prints how many frames were sent at one MCS. The second line, "AutoMCS", is for frames that the chip really sent at
// this MCS. The chip doesn't report their number, so the line repeats the expected number.
void print_mcs_counts(u32 mcs, u32 sent, u32 failed)
{
    if (!sent)
        return;
    PRINT_ALWAYS("MCS[%02d]: Expected %u, Successful %u (%d%%), Failed %u\n", mcs, sent, sent - failed,
                 div64_u64((sent - failed) * u64(100), sent), failed);
    PRINT_ALWAYS("\t\t\tAutoMCS[%02d]: %u (%d%%)\n", mcs, sent, 100);
}

// Prints the frame counts of each associated station by MCS. Returns false if the firmware does not answer. answers:
// false if the firmware did not answer an earlier request. The function then sends no further requests, which would
// take seconds each, and prints older counts.
bool print_stations_with_mcs_counts(VSMP_ADAPTER *pAd, const char *address_format, bool answers)
{
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        TX_STATISTIC counts;
        if (is_associated_station(entry) && answers)
            answers = query_and_add_tx_statistic(pAd, TX_STATISTIC_COUNTS | TX_STATISTIC_RATE, u8(wcid), &counts) ==
                      STATUS_OK;
        if (!is_associated_station(entry)) // the station may have left during the request
            continue;
        PRINT_ALWAYS(address_format, entry.Addr);
        PRINT_ALWAYS("%-4d\n", entry.Aid);
        for (u32 mcs = u32(std::size(entry.McsTxCount)); mcs-- > 0;)
            print_mcs_counts(mcs, entry.McsTxCount[mcs], entry.McsTxFailCount[mcs]);
    }
    return answers;
}

void print_bss_traffic_and_wps(const MBSS_ENTRY &bss, u32 index)
{
    const NET_COUNTERS &counters = bss.counters;
    const WSC_CTRL &wsc = bss.WscControl;
    PRINT_ALWAYS("-- IF-vn%d -- \n", index);
    PRINT_ALWAYS("Packets Received = %ld\n", counters.RxCount);
    PRINT_ALWAYS("Packets Sent = %ld\n", counters.TxCount);
    PRINT_ALWAYS("Bytes Received = %ld\n", counters.ReceivedByteCount);
    PRINT_ALWAYS("Byte Sent = %ld\n", counters.TransmittedByteCount);
    PRINT_ALWAYS("Error Packets Received = %ld\n", counters.RxErrorCount);
    PRINT_ALWAYS("Drop Received Packets = %ld\n", bss.cast.RxDropped);
    if (wsc.WscConfMode) {
        PRINT_ALWAYS("WscInfo:\n\tWscConfMode = %d\n", wsc.WscConfMode);
        PRINT_ALWAYS("\tWscMode = %s\n", wsc.WscMode == WSC_PIN_MODE ? "PIN" : "PBC");
        PRINT_ALWAYS("\tWscConfStatus = %d\n", wsc.WscConfStatus);
        PRINT_ALWAYS("\tWscState = 0x%x\n\tWscStatus = 0x%x\n", wsc.WscState, wsc.WscStatus);
    }
    PRINT_ALWAYS("-- IF-vn%d end -- \n", index);
}

bool Show_Sat_Proc(VSMP_ADAPTER *pAd, char *)
{
    constexpr u32 not_counted = 0;
    const bool answers = update_tx_totals(pAd) == STATUS_OK;
    PRINT_ALWAYS("TransmitCountFromOS = %d\n", u32(pAd->TxFromStack));
    u64 aggregates = 0, mpdus = 0;
    for (const MIB_AMPDU_COUNTERS &band : pAd->Ampdu) {
        aggregates += std::accumulate(std::begin(band.Range), std::end(band.Range), u64(0));
        mpdus += band.Success + band.Fail;
    }
    print_mac_counters(pAd);
    LOG(LOG_CFG, LOG_OFF, "RxHWLookupWcidMismatchCount = %ld\n",
        pAd->RxHWLookupWcidMismatchCount[0] + pAd->RxHWLookupWcidMismatchCount[1]);
    PRINT_ALWAYS("\n===Some 11n statistics variables: \n");
    PRINT_ALWAYS("TxAMSDUCount = %ld\n", not_counted);
    PRINT_ALWAYS("RxAMSDUCount = %ld\n", pAd->RxAMSDUCount);
    PRINT_ALWAYS("TransmittedAMPDUCount = %ld\n", aggregates);
    PRINT_ALWAYS("TransmittedMPDUsInAMPDUCount = %ld\n", mpdus);
    PRINT_ALWAYS("TransmittedOctetsInAMPDUCount = %ld\n", not_counted);
    PRINT_ALWAYS("MPDUInReceivedAMPDUCount = %ld\n", pAd->MPDUInReceivedAMPDUCount);
    PRINT_ALWAYS("fAnyStaFortyIntolerant=%d\n", pAd->MacTab.fAnyStaFortyIntolerant);
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++)
        print_bss_traffic_and_wps(pAd->ApCfg.MBSSID[i], i);
    const bool is_new = print_stations_with_mcs_counts(pAd, "\n%pM - ", answers);
    DisplayTxAgg(pAd);
    return is_new;
}

bool Show_Sat_Reset_Proc(VSMP_ADAPTER *pAd, char *)
{
    const bool answers = update_tx_totals(pAd) == STATUS_OK;
    print_mac_counters(pAd);
    if (!answers) // counts that are still in the firmware would be added after the reset
        return false;
    MacCounters &counters = *pAd;
    for (const CounterRow &row : kCounters)
        if (row.counter)
            counters.*row.counter = 0;
    const bool is_new = print_stations_with_mcs_counts(pAd, "\n%pMU - ", answers);
    for (MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        os_zero_mem(entry.McsTxCount, sizeof entry.McsTxCount);
        os_zero_mem(entry.McsTxFailCount, sizeof entry.McsTxFailCount);
        entry.UnratedTxCount = entry.UnratedTxFailCount = 0;
    }
    DisplayTxAgg(pAd);
    return is_new;
}

// --- command "stacountinfo" -----------------------------------------------------------------------------------------
void print_packet_count(u64 count, bool has_changed) // prints a changed count in red
{
    if (has_changed)
        PRINT_ALWAYS("\33[1;31m%-12s\33[0m", SHORT_TEXT("*%lu", count).text);
    else
        PRINT_ALWAYS("%-12lu", count);
}

void print_and_save_station_traffic(VSMP_ADAPTER *pAd, MAC_TABLE_ENTRY &entry)
{
    const u8 *a = entry.Addr;
    const bool is_client = entry.EntryType == ENTRY_TYPE_REPEATER_CLI;
    const REPT_CLI_ENTRY *client = is_client ? find_repeater_client_by_wcid(pAd, entry.wcid) : nullptr;
    const u8 *who = entry.EntryType == ENTRY_TYPE_STA_CLIENT ? a : client ? client->RealMac : nullptr;
    const bool marked = who && std::memcmp(who, pAd->MonitorAddr, ADDR_LEN) == 0;
    PRINT_ALWAYS(marked ? "\33[1;31m%pMU  \33[0m" : "%pMU  ", a);
    PRINT_ALWAYS("%-4d", entry.Aid);
    print_packet_count(entry.TxPackets, entry.TxPackets != entry.SeenTxPackets);
    print_packet_count(entry.RxPackets, entry.RxPackets != entry.SeenRxPackets);
    entry.SeenTxPackets = entry.TxPackets;
    entry.SeenRxPackets = entry.RxPackets;
    PRINT_ALWAYS("%-12lu%-12lu", entry.TxBytes, entry.RxBytes);
    PRINT_ALWAYS("%-12s", SHORT_TEXT("%lu%s", entry.AvgTxBytes >> 17, "Mbps").text);
    PRINT_ALWAYS("%-12s", SHORT_TEXT("%lu%s", entry.AvgRxBytes >> 17, "Mbps").text);
    const char *kind = entry.EntryType == ENTRY_TYPE_STA_CLIENT   ? "[S]%d "
                       : entry.EntryType == ENTRY_TYPE_APCLI_ROOT ? "[A]%d "
                                                                  : "[R]%d ";
    PRINT_ALWAYS(kind, entry.wdev ? HcGetBandByWdev(entry.wdev) : 0);
    if (client)
        PRINT_ALWAYS("%pMU (%d,%02d)", who, client->LinkIdx, client->CliIdx);
    for (u32 tid = 0; tid < 8; tid++)
        if (const u16 session = entry.BARecWcidArray[tid])
            PRINT_ALWAYS("[%d]%lu ", tid, pAd->BATable.BARecEntry[session % BA_ENTRY_NUM].DropCount);
    PRINT_ALWAYS("\n");
}

bool Show_StaCount_Proc(VSMP_ADAPTER *pAd, char *)
{
    WDEV *wdev = wdev_of_request(pAd);
    if (!wdev)
        return false;
    const HT_OPERATION *operation = wlan_operate_get_addht(wdev);
    PRINT_ALWAYS("\nHT Operating Mode : %d\n\n", operation ? operation->Info2 & 3 : 0);
    PRINT_ALWAYS("\n%-19s%-4s%-12s%-12s%-12s%-12s%-12s%-12s\n", "MAC", "AID", "TxPackets", "RxPackets", "TxBytes",
                 "RxBytes", "TP(Tx)", "TP(Rx)");
    for (u32 wcid = 0; wcid < HcGetMaxStaNum(pAd); wcid++) {
        MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[wcid];
        if (entry.Sst == SST_ASSOC && is_peer_type(entry.EntryType))
            print_and_save_station_traffic(pAd, entry);
    }
    return true;
}

constexpr PRIV_CMD_ENTRY kShow[] = {
    {"stat", Show_Sat_Proc},
    {"stat_reset", Show_Sat_Reset_Proc, CMD_FOR_ANY, CMD_NEEDS_ADMIN},
    {"stacountinfo", Show_StaCount_Proc},
};

} // namespace

const COMMAND_FILE stat_cmds{.show = kShow};
