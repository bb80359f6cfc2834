#include "ql_wifi/embedded/ap/commands/ap_reports.h"

#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/commands/cmd_args.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/common/modes/rate.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/wpa/wpa_keys.h"
#include "ql_wifi/embedded/tx_rx/rx_dispatch.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_mac.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

namespace {

u32 per_mille(u64 part, u64 whole) { return whole ? u32(div64_u64(part * 1000, whole)) : 0; }

// --- associated stations ---------------------------------------------------------------------------------------------
bool is_associated(const MAC_TABLE_ENTRY &entry) { return entry.Sst == SST_ASSOC && is_peer_type(entry.EntryType); }

bool add_station_row(VSMP_ADAPTER *pAd, ReplyText &text, const MAC_TABLE_ENTRY &entry)
{
    const TX_RATE_WORD rate = entry.HTPhyMode;
    const u32 mcs = rate.MCS, streams = rate.MODE == MODE_VHT ? (mcs >> 4) + 1 : mcs / 8 + 1;
    u32 bits_per_second;
    VsmpDrvMaxRateGet(pAd, rate.MODE, rate.ShortGI, rate.BW, u8(mcs), u8(streams), &bits_per_second);
    char mcs_text[16];
    if (rate.MODE == MODE_VHT)
        os_format(mcs_text, "%dS-M%-3d", streams, mcs & 0xF);
    else
        os_format(mcs_text, "%-6d", mcs);

    const u64 sent = entry.AirTxCount, failed = std::min(entry.AirTxFailCount, sent);
    return text.add("%pMU  %-4d%-4d%-4d%-4d%-8d%-7d%-7d%-7d%-7d%-10s%-6s%s%-6d%-6d%-7d%-7d%-7d"
                    "%-10d, %d, %d%%\n\n",
                    entry.Addr, entry.Aid, entry.func_tb_idx, pAd->MacTab.tr_entry[entry.tr_tb_idx].PsMode,
                    entry.CapFlags & STA_CAP_WMM, entry.MmpsMode, entry.AvgRssi[0], entry.AvgRssi[1], entry.AvgRssi[2],
                    entry.AvgRssi[3], get_phymode_str(rate.MODE), get_bw_str(rate.BW), mcs_text, u32(rate.ShortGI),
                    u32(rate.STBC), s32(entry.StaIdleTimeout - entry.IdleSeconds), bits_per_second / 500000,
                    entry.ConnectSeconds, failed, sent, sent ? div64_u64((sent - failed) * 100, sent) : 0);
}

// --- requests of the 802.1X daemon -----------------------------------------------------------------------------------
struct StationRecord {
    u8 addr[ADDR_LEN];
    le32 value;
};
WIRE_SIZE(StationRecord, 10);

bool read_dot1x_station_record(VSMP_ADAPTER *, const char *who, const IOCTL_REQ_DATA *req, StationRecord *record)
{
    if (req->length != sizeof *record) {
        LOG(LOG_CFG, LOG_ERROR, "%s : the length is mis-match\n", who);
        return false;
    }
    if (copy_request_record(req, record) == 0)
        return true;
    LOG(LOG_CFG, LOG_TRACE, "%s: copy_to_user() fail\n", who);
    return false;
}

struct PmkRecord {
    u8 unread[4], station[ADDR_LEN], unread10[6];
    le32 length;
    u8 pmk[LEN_PMK];
};
WIRE_SIZE(PmkRecord, 52);

} // namespace

void VSMPAPGetAssoMacTable(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    IOCTL_REQ_DATA declared = *req; // tools declare the size of their buffer in "length"
    declared.room = declared.length;
    ReplyText text(pAd, &declared);
    text.add("\n%-19s%-4s%-4s%-4s%-4s%-8s%-7s%-7s%-7s%-7s%-10s%-6s%-6s%-6s%-6s%-7s%-7s%-7s\n", "MAC", "AID", "BSS",
             "PSM", "WMM", "MIMOPS", "RSSI0", "RSSI1", "RSSI2", "RSSI3", "PhMd", "BW", "MCS", "SGI", "STBC", "Idle",
             "Rate", "TIME");
    // False: the firmware doesn't respond. Further queries are left out, because each would take seconds.
    bool answers = true;
    for (const MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        TX_STATISTIC counts;
        if (is_associated(entry) && answers)
            answers = query_and_add_tx_statistic(pAd, TX_STATISTIC_COUNTS | TX_STATISTIC_RATE, entry.wcid, &counts) ==
                      STATUS_OK;
        if (is_associated(entry) && !add_station_row(pAd, text, entry))
            break;
    }
    if (text.send(&declared) == -T_ENOMEM)
        LOG(LOG_CLIENT, LOG_ERROR, "%s():Alloc memory failed\n", __func__);
    req->length = declared.length;
    LOG(LOG_CLIENT, LOG_TRACE, "%s", text.c_str());
}

void VSMPIoctlQueryStaAid(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    StationRecord record;
    if (!read_dot1x_station_record(pAd, __func__, req, &record))
        return;
    const u8 *a = record.addr;
    const MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, a);
    if (!pEntry) {
        LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_DOT1X_QUERY_STA_AID(%pM, Not Found)\n", a);
        return;
    }
    record.value = pEntry->Aid;
    if (copy_reply_to_caller(req, {reinterpret_cast<const u8 *>(&record), sizeof record}) != 0)
        LOG(LOG_CFG, LOG_TRACE, "%s: copy_to_user() fail\n", __func__);
    LOG(LOG_CFG, LOG_TRACE, "Query::OID_802_DOT1X_QUERY_STA_AID(%pM, AID=%d)\n", a, pEntry->Aid);
}

void VSMPIoctlSetIdleTimeout(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    StationRecord record;
    if (!read_dot1x_station_record(pAd, __func__, req, &record))
        return;
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, record.addr);
    if (!pEntry) {
        LOG(LOG_CFG, LOG_ERROR, "%s : the entry is empty\n", __func__);
        return;
    }
    pEntry->IdleSeconds = 0;
    // 0: the RADIUS server sets no timeout, and the default applies
    pEntry->StaIdleTimeout = record.value ? +record.value : pAd->ApCfg.StaIdleTimeout;
    LOG(LOG_CFG, LOG_TRACE, "%s : Update Idle-Timeout(%d) from dot1x daemon\n", __func__, pEntry->StaIdleTimeout);
}

void VSMPIoctlAddPMKIDCache(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    constexpr char label[] = "PMK Name";
    constexpr u32 label_len = sizeof label - 1;
    const MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss || !(bss->wdev.SecConfig.AuthMode & AKM_WPA2))
        return;
    PmkRecord record;
    if (copy_request_record(req, &record) != 0 || record.length != LEN_PMK) {
        LOG(LOG_CFG, LOG_ERROR, "Set::VS_OID_802_11_WPA2_ADD_PMKID_CACHE ERROR or is wep key \n");
        return;
    }
    u8 text[label_len + 2 * ADDR_LEN], id[LEN_PMKID];
    os_move_mem(text, label, label_len);
    os_move_mem(text + label_len, bss->wdev.bssid, ADDR_LEN);
    os_move_mem(text + label_len + ADDR_LEN, record.station, ADDR_LEN);
    VS_HMAC_SHA1(record.pmk, LEN_PMK, text, sizeof text, id, sizeof id);
    VSMPAddPMKIDCache(pAd, bss->wdev.func_idx, record.station, id, record.pmk);
    os_zero_mem(record.pmk, sizeof record.pmk);
    LOG(LOG_CFG, LOG_TRACE, "WPA2(pre-auth):(%pM)Calc PMKID=%pM\n", record.station, id);
    LOG(LOG_CFG, LOG_TRACE, "<== VSMPIoctlAddPMKIDCache\n");
}

// --- private command "stat" -----------------------------------------------------------------------------------------
namespace {

void add_error_count_and_rate(ReplyText &text, const char *name, u64 failed, u64 good)
{
    const u32 errors = per_mille(failed, failed + good);
    text.add("%s= %ld, PER=%ld.%1ld%%\n", name, failed, errors / 10, errors % 10);
}

// Returns the first associated station or root access point on the band, or null.
const MAC_TABLE_ENTRY *first_peer_on_band(VSMP_ADAPTER *pAd, u8 band)
{
    for (u32 i = 1; i < std::size(pAd->MacTab.Content); i++) {
        const MAC_TABLE_ENTRY &entry = pAd->MacTab.Content[i];
        const bool counts = (entry.EntryType == ENTRY_TYPE_STA_CLIENT && entry.Sst == SST_ASSOC) ||
                            entry.EntryType == ENTRY_TYPE_APCLI_ROOT;
        if (counts && entry.wdev && entry.wdev->pHObj && HcGetBandByWdev(entry.wdev) == band)
            return &entry;
    }
    return nullptr;
}

// Returns the rate of the last frame to the peer, as the firmware reports it. If the firmware doesn't respond or has no
// rate, returns the last rate that the driver stored.
TX_RATE_WORD query_last_tx_rate(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry, bool answers)
{
    constexpr u32 streams = 7;
    TX_STATISTIC reply;
    os_zero_mem(&reply, sizeof reply);
    const bool knows =
        answers &&
        query_and_add_tx_statistic(pAd, TX_STATISTIC_COUNTS | TX_STATISTIC_RATE, entry.wcid, &reply) == STATUS_OK &&
        reply.last_rate[streams];
    return knows ? rate_from_statistic(reply.last_rate) : rate_word_from_bits(u16(entry.LastTxRate));
}

void add_rssi_and_rates(VSMP_ADAPTER *pAd, ReplyText &text, u8 band, bool answers)
{
    static constexpr s8 nobody[4] = {-127, -127, -127, -127};
    const MAC_TABLE_ENTRY *peer = first_peer_on_band(pAd, band);
    const s8 *rssi = peer ? peer->AvgRssi : nobody;
    text.add("RSSI                            = %ld %ld %ld %ld\n", rssi[0], rssi[1], rssi[2], rssi[3]);
    if (!peer)
        return;
    StatRateToString(pAd, text, FALSE, query_last_tx_rate(pAd, *peer, answers));
    StatRateToString(pAd, text, TRUE, rate_word_from_bits(u16(rx_vector_rate(peer->LastRxRateWords))));
}

void add_factory_test_rssi(const VSMP_ADAPTER *pAd, ReplyText &text, u8 band)
{
    static constexpr const char *by_path[] = {"RSSI-A                          = %ld\n",
                                              "RSSI-B (if available)           = %ld\n",
                                              "RSSI-C (if available)           = %ld\n\n"};
    const bool is_5g = pAd->ATECtrl.Band[band].ChannelBand != 0;
    const auto rssi = [&](u32 path) { return pAd->ATECtrl.RxStat.LastRssi[path] - pAd->RssiOffset[is_5g][path]; };
    if ((pAd->Antenna & 0xF) == 1) {
        text.add("RSSI                            = %ld\n", rssi(0));
        return;
    }
    for (u32 path = 0; path < std::size(by_path); path++)
        text.add(by_path[path], rssi(path));
}

void add_ampdu_counters(VSMP_ADAPTER *pAd, ReplyText &text, u8 band)
{
    static constexpr const char *names[] = {"TX AGG Range 1 (1)              ", "TX AGG Range 2 (2~5)            ",
                                            "TX AGG Range 3 (6~15)           ", "TX AGG Range 4 (>15)            "};
    const MIB_AMPDU_COUNTERS &ampdu = pAd->Ampdu[band];
    text.add("BandIdx: %d\n", band);
    for (u32 i = 0; i < std::size(names); i++)
        text.add("%s= %ld\n", names[i], ampdu.Range[i]);
    text.add("AMPDU Tx success                = %ld\n", ampdu.Success);
    add_error_count_and_rate(text, "AMPDU Tx fail count             ", ampdu.Fail, ampdu.Success);
}

void add_mimo_condition_numbers(VSMP_ADAPTER *pAd, ReplyText &text)
{
    const s32 *n = pAd->ConditionNumber;
    text.add("/* Condition Number should enable mode4 of 0x6020_426c */\n");
    text.add("--10 packets Condition Number   = [%d|%d|%d|%d|%d|%d|%d|%d|%d|%d]\n", n[0], n[1], n[2], n[3], n[4], n[5],
             n[6], n[7], n[8], n[9]);
}

} // namespace

int VSMPIoctlStatistics(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    const u8 band = band_of_request(pAd);
    // False: the firmware doesn't respond, and each further query would take seconds
    const bool answers = update_tx_totals(pAd) == STATUS_OK;
    const bool is_test = ate_running(pAd);
    const u64 sent = is_test ? pAd->ATECtrl.Band[band].TxDoneCount : pAd->TxSuccessCount;
    const u64 received = is_test ? pAd->ATECtrl.RxStat.RxCount[band] : pAd->ReceivedFragmentCount;
    u32 temperature = 0, free_blocks = 0;
    ReplyText text(pAd, req);
    text.add("\n");
    if (answers && VSMP_GET_TEMPERATURE(pAd, &temperature) == STATUS_OK)
        text.add("CurrentTemperature              = %d\n", temperature);
    text.add("Tx success                      = %ld\n", sent);
    if (sent)
        add_error_count_and_rate(text, "Tx fail count                   ", pAd->TxFailCount, sent);
    else
        text.add("Tx fail count                   = %ld, PER=0.0%%\n", pAd->TxFailCount);
    text.add("Rx success                      = %ld\n", received);
    text.add("Current BW Tx count             = %ld\n", pAd->TxCurBwCount);
    text.add("Other BW Tx count               = %ld\n", pAd->TxOtherBwCount);
    text.add("Rx ICV Error                    = %ld\n", pAd->RxIcvErrorCount[0] + pAd->RxIcvErrorCount[1]);
    add_error_count_and_rate(text, "Rx with CRC                     ", pAd->RxWithCrc, received);
    text.add("Rx with PhyErr                  = %ld\n", 0);
    text.add("Rx with PlcpErr                 = %ld\n", 0);
    text.add("Rx drop due to out of resource  = %ld\n", pAd->RxNoResource);
    text.add("Rx duplicate frame              = %ld\n", pAd->FrameDuplicateCount);
    text.add("False CCA                       = %ld\n", AsicGetCCACnt(pAd));
    if (is_test)
        add_factory_test_rssi(pAd, text, band);
    else
        add_rssi_and_rates(pAd, text, band, answers);
    add_ampdu_counters(pAd, text, band);
    if (pAd->ConditionNumberCount)
        add_mimo_condition_numbers(pAd, text);
    if (pAd->efuse_present && eFuseGetFreeBlockCount(pAd, &free_blocks) == STATUS_OK)
        text.add("efuseFreeNumber                 = %d\n", free_blocks);
    const int status = text.send(req);
    LOG(LOG_CFG, LOG_TRACE, "<==VSMPIoctlStatistics\n");
    return status == -T_ENOMEM ? 0 : status;
}

// --- private command "e2p" -------------------------------------------------------------------------------------------
namespace {

struct E2P_ACCESS {
    u16 address, value;
    bool writes;
};

// Parses a text of up to "most" hexadecimal digits. Only the last four digits count.
bool parse_hex_word(const char *text, u32 most, u16 *word)
{
    u32 value;
    if (!*text || std::strlen(text) > most || !parse_hex_string(text, &value))
        return false;
    *word = u16(value);
    return true;
}

bool parse_eeprom_access(char *token, E2P_ACCESS *access)
{
    char *value = std::strchr(token, '=');
    if (value)
        *value++ = 0;
    access->writes = value;
    return parse_hex_word(token, 4, &access->address) && (!value || parse_hex_word(value, 8, &access->value));
}

void add_eeprom_image(VSMP_ADAPTER *pAd, ReplyText &text)
{
    constexpr u16 row = 8;
    for (u16 at = 0; at < EEPROM_SIZE; at += row) {
        u16 words[row / 2] = {};
        for (u16 i = 0; i < std::size(words); i++)
            vs54xx_eeprom_read16(pAd, u16(at + 2 * i), &words[i]);
        if (!text.add("%04x:%04X  %04X  %04X  %04X  \n", at, words[0], words[1], words[2], words[3]))
            return;
    }
}

} // namespace

// Copies the whole command and checks it before the first word is written. The checked copy is used from then on,
// because the caller could change its own buffer.
int VSMPAPIoctlE2PROM(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    char command[256];
    ReplyText text(pAd, req);
    text.add("\n");
    if (req->length < 2) {
        add_eeprom_image(pAd, text);
        return text.send(req);
    }
    if (const int status = copy_request_text(req, command))
        return status;

    E2P_ACCESS accesses[sizeof command / 2]; // enough for any command: each access takes at least two characters
    u32 num = 0;
    bool writes = false;
    for (char *token = rstrtok(command, ","); token; token = rstrtok(nullptr, ",")) {
        trim_end(token);
        if (!parse_eeprom_access(token, &accesses[num]))
            return -T_EINVAL;
        writes |= accesses[num++].writes;
    }
    if (writes && !capable_net_admin())
        return -T_EPERM;

    bool any = false;
    for (u32 i = 0; i < num; i++) {
        E2P_ACCESS &access = accesses[i];
        if (access.writes) {
            if (pAd->chipOps.eewrite && pAd->chipOps.eewrite(pAd, access.address, access.value) != STATUS_OK)
                return -T_EIO;
            text.add("[0x%02X]:%02X  ", access.address, access.value);
        } else {
            if (access.address == 0xFFFF)
                break;
            vs54xx_eeprom_read16(pAd, access.address, &access.value);
            text.add("[0x%04X]:0x%04X  ", access.address, access.value);
        }
        any = true;
    }
    if (!any)
        text.add("===>Error command format!");
    LOG(LOG_CFG, LOG_TRACE, "<==VSMPIoctlE2PROM\n");
    return text.send(req);
}

// --- private command "get_ba_table" ----------------------------------------------------------------------------------
namespace {

struct BaRow {
    // tids: bitmap of the TIDs for which the station is the sender; only set in BaTable::received
    u8 addr[ADDR_LEN], tids, reserved7;
    u8 window[8]; // window size by TID; 0: no block-ack session
    u8 reserved16[32];
};
struct BaTable {
    BaRow sent[32], received[32];
    u8 sent_num, received_num;
};
WIRE_SIZE(BaTable, 3074);

} // namespace

int VSMPIoctlQueryBaTable(VSMP_ADAPTER *pAd, IOCTL_REQ_DATA *req)
{
    BaTable *table = os_alloc_zeroed<BaTable>(pAd);
    if (!table)
        return 0;
    each_station(pAd, [&](const MAC_TABLE_ENTRY &entry) {
        if (entry.Sst != SST_ASSOC)
            return;
        if (entry.TXBAbitmap && table->sent_num < std::size(table->sent)) {
            BaRow &row = table->sent[table->sent_num++];
            os_move_mem(row.addr, entry.Addr, ADDR_LEN);
            for (u32 tid = 0; tid < std::size(row.window); tid++)
                if (const u16 idx = entry.BAOriWcidArray[tid])
                    row.window[tid] = pAd->BATable.BAOriEntry[idx].BAWinSize;
        }
        if (entry.RXBAbitmap && table->received_num < std::size(table->received)) {
            BaRow &row = table->received[table->received_num++];
            os_move_mem(row.addr, entry.Addr, ADDR_LEN);
            row.tids = u8(entry.RXBAbitmap);
            for (u32 tid = 0; tid < std::size(row.window); tid++)
                if (const u16 idx = entry.BARecWcidArray[tid])
                    row.window[tid] = pAd->BATable.BARecEntry[idx].BAWinSize;
        }
    });
    const int status = copy_reply_to_caller(req, {reinterpret_cast<const u8 *>(table), sizeof *table});
    if (status)
        LOG(LOG_CFG, LOG_TRACE, "%s: copy_to_user() fail\n", __func__);
    os_free_mem(table);
    return status;
}

template <int (*Serve)(VSMP_ADAPTER *, IOCTL_REQ_DATA *)>
static int run_report_handler(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    return Serve(pAd, call.req);
}
static constexpr IOCTL_CODE_ROW kCodes[] = {
    {CMD_VSPRIV_IOCTL_STATISTICS, run_report_handler<VSMPIoctlStatistics>},
    {CMD_VSPRIV_IOCTL_GET_BA_TABLE, run_report_handler<VSMPIoctlQueryBaTable>},
    {CMD_VSPRIV_IOCTL_E2P, run_report_handler<VSMPAPIoctlE2PROM>},
};
const COMMAND_FILE ap_reports_cmds{.codes = kCodes};
