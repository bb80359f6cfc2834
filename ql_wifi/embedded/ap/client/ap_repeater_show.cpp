// Private commands that show the repeater clients: "reptinfo" shows their connections, "rept_table" their slots.
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/mgmt/sta_info.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_mac.h"
#include "ql_wifi/hw_ctrl/resources/wlan_config.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"

#define PRINT(...) LOG_PIECE(LOG_CFG, LOG_OFF, __VA_ARGS__)

// --- "rept_table" --------------------------------------------------------------------------------------------------
struct ADDRESS {
    u8 byte[ADDR_LEN];
};

// Reads a MAC address of a repeater client from the chip: its own address or, with root, that of its root access point.
// Returns zeros if the chip does not answer within 1 ms.
static ADDRESS read_client_muar_address(VSMP_ADAPTER *pAd, u32 cli_idx, bool root)
{
    constexpr u32 low_word = 0x2145C, access = 0x21460, busy = 0x10000, of_root = 0x01000000, answer_wait_us = 1000;
    reg_write(pAd, access, (cli_idx & 0x1F) << 25 | busy | (root ? of_root : 0));
    for (u32 us = 0; reg_read(pAd, access) & busy; us += 10) {
        if (us >= answer_wait_us)
            return {};
        VsmpusecDelay(10);
    }
    const u32 low = reg_read(pAd, low_word), high = reg_read(pAd, access);
    return {u8(low), u8(low >> 8), u8(low >> 16), u8(low >> 24), u8(high), u8(high >> 8)};
}

static void print_repeater_client_entry(VSMP_ADAPTER *pAd, const REPT_CLI_ENTRY &client)
{
    PRINT("%-3d", client.LinkIdx);
    PRINT("%-4d", client.CliIdx);
    PRINT("%-5d", client.RootWcid);
    PRINT("%-4d", client.CliInUse);
    PRINT("%-4d", client.bValid);
    PRINT("%-5d", client.bEth);
    PRINT("%-6d", client.Block);
    PRINT("%-5d", client.ConnectState);
    for (const u32 state : {client.CtrlState, client.SyncState, client.AuthState, client.AssocState})
        PRINT("%-5lu", state);

    const bool marked = client.CliInUse && same_address(client.RealMac, pAd->MonitorAddr);
    PRINT("%s", marked ? "\33[1;31m" : "");
    PRINT("%pMU  ", client.RealMac);
    PRINT("%s", marked ? "\33[0m" : "");
    PRINT("%pMU  ", client.FakeMac);
    const ADDRESS own = read_client_muar_address(pAd, client.CliIdx, false),
                  root = read_client_muar_address(pAd, client.CliIdx, true);
    PRINT("%pM  ", own.byte);
    PRINT("%pM\n", root.byte);
}

static bool Show_ReptTable_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (!pAd->ApCfg.RepeaterEnable)
        return true;
    PRINT("---------------------------------\n");
    PRINT("--------pRepeaterCliPool --------\n");
    PRINT("---------------------------------\n");
    PRINT("\n%-3s%-4s%-5s%-4s%-4s%-5s%-6s%-5s%-5s%-5s%-5s%-5s%-19s%-19s%-19s%-19s\n", "AP", "CLI", "WCID", "En", "Vld",
          "bEth", "Block", "Conn", "CTRL", "SYNC", "AUTH", "ASSO", "REAL_MAC", "FAKE_MAC", "MUAR_MAC", "MUAR_ROOT");
    for (u32 i = 0; i < pAd->chipCap.max_rept_num; i++)
        print_repeater_client_entry(pAd, pAd->pRepeaterCliPool[i]);
    return true;
}

// --- "reptinfo" ----------------------------------------------------------------------------------------------------
static bool is_associated_repeater_client(const MAC_TABLE_ENTRY &entry)
{
    return is_root_ap(&entry) && entry.Sst == SST_ASSOC && entry.IsReptCli;
}

static void print_repeater_client_connection(const VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY &entry)
{
    const TX_RATE_WORD rate = entry.HTPhyMode;
    const u32 sent = entry.AirTxCount, failed = entry.AirTxFailCount;
    PRINT("%pMU  ", entry.ProxyAddr);
    PRINT("%-4d", entry.Aid);
    PRINT("%-4d-%d", entry.func_tb_idx, entry.func_tb_idx);
    PRINT("%-4d%-4d%-8d", pAd->MacTab.tr_entry[entry.tr_tb_idx].PsMode, (entry.CapFlags & STA_CAP_WMM) != 0,
          entry.MmpsMode);
    for (const s8 rssi : entry.AvgRssi)
        PRINT("%-7d", rssi);
    PRINT("%-10s%-6s%-6d%-6d%-6d", get_phymode_str(rate.MODE), get_bw_str(rate.BW), u32(rate.MCS), u32(rate.ShortGI),
          u32(rate.STBC));
    PRINT("%-7d%-7d", entry.Activity, rate_mbps(rate));
    PRINT("%-10d, %d, %d%%\n", failed, sent,
          sent && failed <= sent ? u32(div64_u64(u64(sent - failed) * 100, sent)) : 0);
}

static bool Show_Repeater_Cli_Proc(VSMP_ADAPTER *pAd, char *)
{
    if (!pAd->ApCfg.RepeaterEnable)
        return true;
    WDEV *wdev = wdev_of_request(pAd);
    const HT_OPERATION *operation = wdev ? wlan_operate_get_addht(wdev) : nullptr;
    PRINT("HT Operating Mode : %d\n", operation ? operation->Info2 & 3 : 0);
    PRINT("\n%-19s%-4s%-4s%-4s%-4s%-8s%-7s%-7s%-7s%-7s%-10s%-6s%-6s%-6s%-6s%-7s%-7s\n", "MAC", "AID", "BSS", "PSM",
          "WMM", "MIMOPS", "RSSI0", "RSSI1", "RSSI2", "RSSI3", "PhMd", "BW", "MCS", "SGI", "STBC", "Idle", "Rate");
    LastTxRates rates{pAd};
    for (const MAC_TABLE_ENTRY &entry : pAd->MacTab.Content) {
        if (is_associated_repeater_client(entry))
            rates.query_rate_and_update_counters(entry);
        if (is_associated_repeater_client(entry)) // the client may have disconnected during the request
            print_repeater_client_connection(pAd, entry);
    }
    return true;
}

static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"reptinfo", Show_Repeater_Cli_Proc},
    {"rept_table", Show_ReptTable_Proc},
};
const COMMAND_FILE repeater_cmds{.show = kShow};
