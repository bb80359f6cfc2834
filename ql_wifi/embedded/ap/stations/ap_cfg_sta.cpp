#include "ql_wifi/embedded/ap/stations/ap_cfg_sta.h"

#include "ql_wifi/embedded/ap/stations/ap_disconnect.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/frames/elements.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/hw_requests/hw_ctrl_req.h"
#include "ql_wifi/embedded/mgmt/disconnect_station.h"
#include "ql_wifi/embedded/mgmt/mgmt_entrytb.h"
#include "ql_wifi/embedded/security/wpa/wpa_frame.h"
#include "ql_wifi/hw_ctrl/resources/hdev_wcid.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/records/private_commands.h"

// --- disconnecting stations -----------------------------------------------------------------------------------------

MAC_TABLE_ENTRY *find_station(VSMP_ADAPTER *pAd, const u8 *addr)
{
    MAC_TABLE_ENTRY *pEntry = MacTableLookup(pAd, addr);
    return pEntry && pEntry->EntryType == ENTRY_TYPE_STA_CLIENT ? pEntry : nullptr;
}

void disconnect_station(VSMP_ADAPTER *pAd, const u8 *addr, u16 reason)
{
    if (MAC_TABLE_ENTRY *pEntry = find_station(pAd, addr))
        MlmeDeAuthAction(pAd, pEntry, reason, FALSE);
}

static bool Set_DisConnectSta_Proc(VSMP_ADAPTER *pAd, char *text)
{
    u8 addr[ADDR_LEN];
    const char *rest = parse_colon_mac(text, addr);
    if (!rest || *rest)
        return false;
    disconnect_station(pAd, addr, REASON_SENDER_LEFT);
    return true;
}

static void deauth_and_delete_station(VSMP_ADAPTER *pAd, const MAC_TABLE_ENTRY *pEntry)
{
    constexpr u32 deauth_delay_us = 5000; // time to send the frame before the station's entry is deleted
    LOG(LOG_MGMT, LOG_WARN, "Send DeAuth (Reason=%d) to %pM\n", REASON_NO_LONGER_VALID, pEntry->Addr);
    disconnect_and_delete_station(pAd, pEntry, FrameKind::Deauth, REASON_NO_LONGER_VALID, [](Status status) {
        if (status == STATUS_OK)
            VsmpusecDelay(deauth_delay_us);
        else
            LOG(LOG_MGMT, LOG_TRACE, " MlmeAllocateMemory fail  ..\n");
        return true;
    });
}

// Disconnects all stations. With the value 2, each BSS sends one broadcast frame. With any other value, each station
// gets a frame of its own.
static bool Set_DisConnectAllSta_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const bool together = u8(parse_number(value)) == 2;
    for (u32 i = 0; together && i < pAd->ApCfg.BssidNum; i++) {
        if (pAd->ApCfg.MBSSID[i].wdev.bss_info_argument.State < BSS_INFO_STATE_ACTIVE)
            continue;
        LOG(LOG_CFG, LOG_WARN, "[PMF]%s:: apidx=%d\n", __func__, i);
        APMlmeKickOutAllSta(pAd, u8(i), REASON_LEAVING);
    }
    for (u32 wcid = 1; wcid < HcGetMaxStaNum(pAd); wcid++) {
        const MAC_TABLE_ENTRY *pEntry = &pAd->MacTab.Content[wcid];
        if (pEntry->EntryType != ENTRY_TYPE_STA_CLIENT)
            continue;
        if (!together && pEntry->Sst == SST_ASSOC) {
            deauth_and_delete_station(pAd, pEntry);
            continue;
        }
        const u8 *a = pEntry->Addr;
        if (together)
            LOG(LOG_CFG, LOG_ERROR, "[PMF]%s: MacTableDeleteEntry %x:%x:%x:%x:%x:%x\n", __func__, a[0], a[1], a[2],
                a[3], a[4], a[5]);
        MacTableDeleteEntry(pAd, wcid, a);
    }
    return true;
}

// --- minimum RSSI, and number of unacknowledged frames -----------------------------------------------------------
struct RSSI_FLOOR_TEXTS {
    VALUE_LINE refused, off, set;
};

template <s8 MBSS_ENTRY::*Floor, RSSI_FLOOR_TEXTS TEXTS>
static bool set_rssi_floor(VSMP_ADAPTER *pAd, char *value)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const s8 floor = s8(parse_number(value));
    if (!bss || !is_rssi_floor(floor)) {
        LOG(LOG_CFG, LOG_TRACE, TEXTS.refused.text);
        return false;
    }
    if (floor == 0)
        LOG(LOG_CFG, LOG_TRACE, TEXTS.off.text);
    bss->*Floor = floor;
    LOG(LOG_CFG, LOG_TRACE, TEXTS.set.text, bss->wdev.func_idx, floor);
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++)
        LOG(LOG_CFG, LOG_TRACE, "%d. ==> %d\n", i, pAd->ApCfg.MBSSID[i].*Floor);
    return true;
}

static bool Set_EntryLifeCheck_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u32 max_count = 65535;
    const u32 count = u32(parse_number(value));
    if (count <= max_count)
        pAd->ApCfg.EntryLifeCheck = u16(count);
    else
        log_args<log_line>(LOG_ANY, LOG_OFF, "LifeCheckCnt must in range of 0 to 65535\n");
    log_args<log_line>(LOG_ANY, LOG_OFF, "EntryLifeCheck Cnt = %ld.\n", pAd->ApCfg.EntryLifeCheck);
    return count <= max_count;
}

// --- frames with an HT control field that the chip fails to decrypt ----------------------------------------------
static constexpr u32 HTC_TEST_WCID = 1;

static bool Set_HTC_Err_TH_Proc(VSMP_ADAPTER *pAd, char *value)
{
    u32 &threshold = pAd->CommonCfg.HTC_ICV_Err_TH;
    if (const u32 wanted = u32(parse_number(value)))
        threshold = wanted;
    LOG(LOG_ANY, LOG_OFF, "@@@ pAd->HTC_ICV_Err_TH=%u\n", threshold);
    return true;
}

static bool Set_WTBL_AAD_OM_Proc(VSMP_ADAPTER *pAd, char *value)
{
    return HW_SET_ASIC_WCID_AAD_OM_AND_WAIT(pAd, HTC_TEST_WCID, u8(parse_number(value))) == STATUS_OK;
}

static bool Set_Entry_HTC_Err_Cnt_Proc(VSMP_ADAPTER *pAd, char *value)
{
    MAC_TABLE_ENTRY *pEntry = &pAd->MacTab.Content[HTC_TEST_WCID];
    const bool is_station = pEntry->EntryType == ENTRY_TYPE_STA_CLIENT;
    const u32 count = u32(parse_number(value));
    if (is_station)
        pEntry->HTC_ICVErrCnt = count + 1;
    if (pAd->CommonCfg.HTC_ICV_Err_TH < count) {
        pEntry->HTC_ICVErrCnt = 0;
        pEntry->HTC_AAD_OM_Force = !pEntry->HTC_AAD_OM_Force;
        if (HW_SET_ASIC_WCID_AAD_OM(pAd, HTC_TEST_WCID, pEntry->HTC_AAD_OM_Force) != STATUS_OK)
            return false;
    }
    if (is_station)
        LOG(LOG_ANY, LOG_OFF, "@@@ pEntry->HTC_ICVErrCnt=%u\n", pEntry->HTC_ICVErrCnt);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"DisConnectSta", Set_DisConnectSta_Proc},
    {"DisConnectAllSta", Set_DisConnectAllSta_Proc},
    {"AssocReqRssiThres",
     set_rssi_floor<&MBSS_ENTRY::AssocReqRssiThres, RSSI_FLOOR_TEXTS{"Set_AP_ASSOC_REQ_RSSI_THRESHOLD Value Error.\n",
                                                                     "Disable AP_ASSOC_REQ_RSSI_THRESHOLD\n",
                                                                     "I/F(vn%d) Set_AP_ASSOC_REQ_RSSI_THRESHOLD=%d\n"}>,
     CMD_FOR_BSS},
    {"KickStaRssiLow",
     set_rssi_floor<&MBSS_ENTRY::RssiLowForStaKickOut,
                    RSSI_FLOOR_TEXTS{"RssiLowForStaKickOut Value Error.\n", "Disable RssiLowForStaKickOut Function\n",
                                     "I/F(vn%d) RssiLowForStaKickOut=%d\n"}>,
     CMD_FOR_BSS},
    {"EntryLifeCheck", Set_EntryLifeCheck_Proc},
    {"pslifetime", run_setting_command<VALUE_ROW{
                       .field = &AP_CFG::PsQueueLifeTime, .mask = 0xFFFF, .line = "Set new life time = %d\n"}>},
    {"htc_th", Set_HTC_Err_TH_Proc},
    {"dhcp_uc", run_setting_command<VALUE_ROW{.field = &COMMON_CONFIG::DhcpUcEnable,
                                              .most = 1,
                                              .otherwise = 1,
                                              .line = "@@@ pAd->DhcpUcEnable=%u\n",
                                              .level = LOG_OFF}>},
    {"wtbl_addom", Set_WTBL_AAD_OM_Proc},
    {"htc_entry_err_cnt", Set_Entry_HTC_Err_Cnt_Proc},
};
const COMMAND_FILE ap_cfg_sta_cmds{.set = kSet};
