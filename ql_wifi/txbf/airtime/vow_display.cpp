// Prints the chip's airtime and frame counters once a second while "vow_dvt_en" is on, and their averages over
// "vow_avg_num" seconds.
#include "ql_wifi/txbf/airtime/vow.h"
#include "ql_wifi/txbf/airtime/vow_watf.h"

#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <span>
#include <utility>

#define PRINT(...) LOG(LOG_SEC, LOG_OFF, __VA_ARGS__)

namespace {

// True: vow_avg_num seconds have passed since the last average. More may have passed if the number was lowered
// meanwhile.
bool is_average_due(const VSMP_ADAPTER *pAd)
{
    return pAd->vow_cfg.vow_avg_num && pAd->vow_display.vow_idx >= pAd->vow_cfg.vow_avg_num;
}

// Prints two sums with their averages and resets the sums, if an average is due.
void print_and_reset_averages_if_due(VSMP_ADAPTER *pAd, const char *line, u32 idx, u32 *sent, u32 *received)
{
    if (!is_average_due(pAd))
        return;
    const u32 seconds = pAd->vow_display.vow_idx;
    PRINT(line, idx, *sent / seconds, *sent, *received / seconds, *received);
    *sent = *received = 0;
}

u32 read_station_table_word(const VSMP_ADAPTER *pAd, u32 wcid, u32 offset)
{
    return reg_read(pAd, 0x30000 + 0x100 * wcid + offset);
}

u32 read_airtime_of_all_acs(const VSMP_ADAPTER *pAd, u32 wcid, u32 offset)
{
    u32 sum = 0;
    for (u32 ac = 0; ac < WMM_QUE_NUM; ac++)
        sum += read_station_table_word(pAd, wcid, offset + 8 * ac);
    return sum;
}

// Returns by how much a station's counter has grown since the last call. If the counter is lower than before, the chip
// has reset it for another station with the same WCID.
u32 count_since_last(u32 now, u32 *last)
{
    const u32 before = std::exchange(*last, now);
    return now < before ? now : now - before;
}

void sum_and_show_airtime(VSMP_ADAPTER *pAd, u32 wcid)
{
    constexpr u32 SENT = 0x4C, RECEIVED = 0x50, ADDRESS = 0, RATE = 0x18;
    VOW_DISPLAY &sums = pAd->vow_display;
    const u32 tx = count_since_last(read_airtime_of_all_acs(pAd, wcid, SENT), &sums.vow_last_tx_time[wcid]);
    const u32 rx = count_since_last(read_airtime_of_all_acs(pAd, wcid, RECEIVED), &sums.vow_last_rx_time[wcid]);
    sums.vow_tx_time[wcid] += tx;
    sums.vow_rx_time[wcid] += rx;
    sums.vow_sum_tx_rx_time += tx + rx;
    sums.vow_avg_sum_time += tx + rx;
    if (wcid <= pAd->vow_cfg.vow_show_sta) {
        const u32 addr = read_station_table_word(pAd, wcid, ADDRESS), rate = read_station_table_word(pAd, wcid, RATE);
        PRINT("sta%d: tx -> %u, rx -> %u, vow_idx %d\n", wcid, tx, rx, sums.vow_idx);
        PRINT("sta%d: addr %x:%x, Mode %d, MCS %d, vow_idx %d\n", wcid, addr & 0xFF, addr >> 8 & 0xFF, rate >> 6 & 7,
              rate & 0x3F, sums.vow_idx);
    }
    if (is_average_due(pAd))
        sums.vow_avg_sum_time = 0;
    print_and_reset_averages_if_due(pAd, "AVG sta%d: tx -> %u(%u), rx -> %u(%u)\n", wcid, &sums.vow_tx_time[wcid],
                                    &sums.vow_rx_time[wcid]);
}

void sum_and_show_tx_counts(VSMP_ADAPTER *pAd, u32 wcid)
{
    VOW_DISPLAY &sums = pAd->vow_display;
    const u32 wide = read_station_table_word(pAd, wcid, 0x40), narrow = read_station_table_word(pAd, wcid, 0x44);
    if (wcid <= pAd->vow_cfg.vow_show_sta)
        PRINT("sta%d: tx cnt -> %u/%u, tx fail -> %u/%u, vow_idx %d\n", wcid, wide & 0xFFFF, narrow & 0xFFFF,
              wide >> 16, narrow >> 16, sums.vow_idx);
    sums.vow_tx_ok[wcid] += (wide & 0xFFFF) + (narrow & 0xFFFF);
    sums.vow_tx_fail[wcid] += (wide >> 16) + (narrow >> 16);
    print_and_reset_averages_if_due(pAd, "AVG sta%d: tx cnt -> %u(%u), tx fail -> %u(%u)\n", wcid,
                                    &sums.vow_tx_ok[wcid], &sums.vow_tx_fail[wcid]);
}

// Counters of transmitted and received bytes, one for each BSS, in consecutive registers.
struct BYTE_COUNTERS {
    const char *line, *average_line;
    u32 tx_reg, rx_reg;
    std::span<u32> tx_sums, rx_sums;
    u32 last;  // index of the last counter to read
    u32 shown; // number of counters whose line is printed each second
};

void sum_and_show_byte_counters(VSMP_ADAPTER *pAd, const BYTE_COUNTERS &counters)
{
    for (u32 i = 0; i <= std::min<u32>(counters.last, u32(counters.tx_sums.size()) - 1); i++) {
        const u32 tx = reg_read(pAd, counters.tx_reg + 4 * i), rx = reg_read(pAd, counters.rx_reg + 4 * i);
        if (i < counters.shown)
            PRINT(counters.line, i, tx, rx);
        counters.tx_sums[i] += tx;
        counters.rx_sums[i] += rx;
        print_and_reset_averages_if_due(pAd, counters.average_line, i, &counters.tx_sums[i], &counters.rx_sums[i]);
    }
}

void sum_and_show_bss_bytes(VSMP_ADAPTER *pAd)
{
    VOW_DISPLAY &sums = pAd->vow_display;
    const VOW_FEATURE_CFG &cfg = pAd->vow_cfg;
    sum_and_show_byte_counters(pAd, {.line = "BSS%d: tx byte -> %u, rx byte -> %u\n",
                                     .average_line = "AVG bss%d: tx -> %u(%u), rx -> %u(%u)\n",
                                     .tx_reg = 0x23110,
                                     .rx_reg = 0x23130,
                                     .tx_sums = sums.vow_tx_bss_byte,
                                     .rx_sums = sums.vow_rx_bss_byte,
                                     .last = cfg.vow_monitor_bss,
                                     .shown = u32(std::size(sums.vow_tx_bss_byte))});
    sum_and_show_byte_counters(pAd, {.line = "MBSS%d: tx byte -> %u, rx byte -> %u\n",
                                     .average_line = "AVG mbss%d: tx -> %u(%u), rx -> %u(%u)\n",
                                     .tx_reg = 0x23240,
                                     .rx_reg = 0x232C0,
                                     .tx_sums = sums.vow_tx_mbss_byte,
                                     .rx_sums = sums.vow_rx_mbss_byte,
                                     .last = cfg.vow_monitor_mbss,
                                     .shown = cfg.vow_show_mbss});
}

constexpr u32 REG_FREE_COUNT = 0x2427C, REG_AMPDU_COUNT = 0x24838; // reading REG_AMPDU_COUNT clears it

void sum_and_show_ampdu_counts(VSMP_ADAPTER *pAd)
{
    VOW_DISPLAY &sums = pAd->vow_display;
    const u32 free_count = reg_read(pAd, REG_FREE_COUNT);
    if (sums.vow_last_free_cnt) {
        const u32 change = free_count - sums.vow_last_free_cnt;
        sums.vow_interval += change;
        PRINT("free count %d\n", change);
    }
    sums.vow_last_free_cnt = free_count;

    const u32 aggregates = reg_read(pAd, REG_AMPDU_COUNT);
    sums.vow_ampdu_cnt += aggregates;
    PRINT("AMPU count %d\n", aggregates);
    if (!is_average_due(pAd))
        return;
    PRINT("total ampdu cnt -> %u, avg ampdu cnt --> %d\n", sums.vow_ampdu_cnt, sums.vow_ampdu_cnt / sums.vow_idx);
    PRINT("total interval -> %u, avg interval --> %d\n", sums.vow_interval, sums.vow_interval / sums.vow_idx);
    sums.vow_interval = sums.vow_ampdu_cnt = 0;
}

void show_station_queues(VSMP_ADAPTER *pAd)
{
    constexpr u32 SELECT = 0x81B0, ENDS = 0x81B8, COUNT = 0x81BC, OF_STATION = 0x80008000;
    constexpr u32 latched[] = {0x8100, 0x8104, 0x8110, 0x8114, 0x8150, 0x8154, 0x8260,
                               0x8264, 0x8268, 0x826C, 0x8360, 0x8364, 0x8368, 0x836C};
    reg_read(pAd, 0x80B0);
    for (const u32 offset : latched)
        reg_read(pAd, offset);
    for (u32 word = 0; word < 16 && !pAd->bRegAccessBlocked; word++) {
        const u32 empty = reg_read(pAd, 0x8300 + 4 * word), ac = word / 4;
        for (u32 bit = 0; bit < 32; bit++) {
            if (empty >> bit & 1)
                continue;
            const u32 wcid = 32 * (word % 4) + bit;
            reg_write(pAd, SELECT, wcid | ac << 8 | OF_STATION);
            const u32 ends = reg_read(pAd, ENDS), count = reg_read(pAd, COUNT);
            LOG_PIECE(LOG_CFG, LOG_OFF, "STA%d AC%d: ", wcid, ac);
            LOG(LOG_CFG, LOG_OFF, "tail/head fid = 0x%03x/0x%03x, pkt cnt = %x\n", ends >> 16 & 0xFFF, ends & 0xFFF,
                count & 0xFFF);
        }
    }
    LOG(LOG_CFG, LOG_OFF, "**************************************\n");
}

void vow_reset_dvt(VSMP_ADAPTER *pAd)
{
    pAd->vow_cfg.vow_dvt_en = FALSE;
    os_zero_mem(&pAd->vow_display, sizeof pAd->vow_display);
}

} // namespace

// Restarts the counters that sum_and_show_ampdu_counts() prints, so that the first printed values contain no earlier
// frames. Reading REG_AMPDU_COUNT clears it.
void vow_restart_ampdu_counts(VSMP_ADAPTER *pAd)
{
    pAd->vow_display.vow_last_free_cnt = reg_read(pAd, REG_FREE_COUNT);
    reg_read(pAd, REG_AMPDU_COUNT);
}

void vow_display_info_periodic(VSMP_ADAPTER *pAd)
{
    if (!pAd->vow_cfg.vow_dvt_en)
        return;
    VOW_DISPLAY &sums = pAd->vow_display;
    const u32 last = std::min<u32>(pAd->vow_cfg.vow_monitor_sta, MAX_LEN_OF_MAC_TABLE - 1);
    sums.vow_idx++;
    for (u32 wcid = 0; wcid <= last; wcid++)
        sum_and_show_airtime(pAd, wcid);
    PRINT("Total Airtime: %u\n", sums.vow_sum_tx_rx_time);
    sums.vow_sum_tx_rx_time = 0;
    for (u32 wcid = 1; wcid <= last; wcid++)
        sum_and_show_tx_counts(pAd, wcid);
    sum_and_show_bss_bytes(pAd);
    sum_and_show_ampdu_counts(pAd);
    if (is_average_due(pAd))
        sums.vow_idx = 0;
    const u32 obss = reg_read(pAd, 0x215B8), other = reg_read(pAd, 0x215B4);
    LOG(LOG_ANY, LOG_ERROR, "nonwifi: %u, obss: %u.\n", other, obss);
    show_station_queues(pAd);
}

void vow_reset(VSMP_ADAPTER *pAd)
{
    vow_reset_watf(pAd);
    vow_reset_dvt(pAd);
}
