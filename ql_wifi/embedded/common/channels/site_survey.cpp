// The private command "SiteSurvey", which scans for other access points, and the ioctl that returns the results as a
// table.
#include "ql_wifi/embedded/ap/channel/ap_scan.h"
#include "ql_wifi/embedded/ap/commands/ap_ioctl.h"
#include "ql_wifi/embedded/common/channels/scan.h"
#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/frames/frame_view.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/sanity.h"
#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/modes/rate_text.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"
#include "ql_wifi/os/linux/user.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

namespace {

// Returns the interface that scans for the current request. An interface that is down has no radio, so another
// interface of its band scans instead. Null: no interface of this band is up.
WDEV *find_wdev_for_scan(VSMP_ADAPTER *pAd)
{
    WDEV *asks = wdev_of_request(pAd);
    if (!asks)
        asks = &pAd->ApCfg.MBSSID[0].wdev;
    if (HcIsRadioAcq(asks))
        return asks;
    for (WDEV *wdev : pAd->wdev_list)
        if (wdev && HcIsRadioAcq(wdev) && wmode_2_rfic(wdev->PhyMode) & wmode_2_rfic(asks->PhyMode))
            return wdev;
    return nullptr;
}

bool Set_SiteSurvey_Proc(VSMP_ADAPTER *pAd, char *ssid)
{
    WDEV *wdev = find_wdev_for_scan(pAd);
    if (!wdev || !flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED)) {
        LOG(LOG_CFG, LOG_TRACE, "INFO::Network is down!\n");
        return false;
    }
    if (ScanRunning(pAd)) {
        LOG(LOG_CLIENT, LOG_ERROR, "Scan is still running\n");
        return false;
    }
    SURVEY_SSID wanted{};
    const u32 length = u32(std::strlen(ssid));
    const bool one = length > 0 && length <= SSID_LEN_MAX; // without an SSID: a passive scan for all networks
    if (one) {
        wanted.Length = length;
        os_move_mem(wanted.Ssid, ssid, length);
    }
    constexpr u8 active = 0, passive = 0x80;
    return ApSiteSurvey_by_wdev(pAd, &wanted, one ? active : passive, 0, wdev);
}

// --- columns of the table -------------------------------------------------------------------------------------------
s32 signal_percent(s8 dbm)
{
    if (dbm >= -50)
        return 100;
    if (dbm >= -80)
        return 24 + (dbm + 80) * 26 / 10;
    return dbm >= -90 ? (dbm + 90) * 26 / 10 : 0;
}

SHORT_TEXT ssid_text(const BSS_ENTRY &bss)
{
    constexpr u32 hex_bytes_max = 14;
    char text[SSID_LEN_MAX + 1] = {};
    if (VSMPCheckStrPrintAble(bss.Ssid, bss.SsidLen)) {
        os_move_mem(text, bss.Ssid, std::min<u32>(bss.SsidLen, SSID_LEN_MAX));
        return SHORT_TEXT("%s", text);
    }
    for (u32 i = 0; i < std::min<u32>(bss.SsidLen, hex_bytes_max); i++)
        os_format({text + 2 * i, 3}, "%02X", u8(bss.Ssid[i]));
    return SHORT_TEXT("0x%s", text);
}

const char *phy_mode_text(const BSS_ENTRY &bss)
{
    constexpr const char *names[] = {"11b", "11b", "11a", "11b/g", nullptr, "11a/n", "11b/g/n", "11a/n/ac"};
    const u8 type = NetworkTypeInUseSanity(&bss);
    return type < std::size(names) && names[type] ? names[type] : "unknow";
}

const char *secondary_channel_offset_text(const BSS_ENTRY &bss)
{
    const u8 side = bss.AddHtInfoLen ? bss.AddHtInfo[1] & 3 : EXT_CHA_NONE;
    return side == EXT_CHA_ABOVE ? " ABOVE" : side == EXT_CHA_BELOW ? " BELOW" : " NONE";
}

bool supports_beacon_reports(const BSS_ENTRY &bss) // according to its RM Enabled Capabilities element
{
    constexpr u8 beacon_reports = 0x70;
    FrameView elements{std::span(bss.VarIEs).first(bss.VarIELen)};
    for (FrameElement e = next_element(&elements); e.valid(); e = next_element(&elements))
        if (e.id == IE_RADIO_CAPABILITY && !e.body.empty())
            return e.body[0] & beacon_reports;
    return false;
}

bool add_bss_row(ReplyText &text, u32 number, const BSS_ENTRY &bss)
{
    const u8 *b = bss.Bssid, mode = NetworkTypeInUseSanity(&bss);
    const char *how = bss.WscDPIDFromWpsAP == 0 ? " PIN" : bss.WscDPIDFromWpsAP == 4 ? " PBC" : " ";
    const SHORT_TEXT mode_column(mode == 7 ? "%-8s" : "%-7s", phy_mode_text(bss));
    return text.add("%-4d%-4d%-33s%pM   %-23s%-9d%s%-7s%-3s%-4s%-5s%-7s\n", number, bss.Channel, ssid_text(bss).text, b,
                    SHORT_TEXT("%s/%s", GetAuthModeStr(bss.AKMMap), GetEncryModeStr(bss.PairwiseCipher)).text,
                    signal_percent(bss.Rssi), mode_column.text, secondary_channel_offset_text(bss),
                    bss.BssType ? " In" : " Ad", bss.WpsAP & 1 ? " YES" : "  NO", how,
                    supports_beacon_reports(bss) ? " YES" : " NO");
}

// --- the ioctl that returns the table -------------------------------------------------------------------------------
u32 parse_row_number(const char *text) // returns 0 if the text is not a number
{
    u32 number = 0;
    for (const char *digit = text; *digit; digit++) {
        if (*digit < '0' || *digit > '9')
            return 0;
        number = 10 * number + u32(*digit - '0');
    }
    return number;
}

void wait_for_scan_end(VSMP_ADAPTER *pAd)
{
    constexpr u32 step_ms = 500, steps = 200;
    if (pAd->ScanTab.BssNr == 0) // the table is empty: a scan may be about to begin
        msleep(step_ms);
    for (u32 i = 0; i < steps && ScanRunning(pAd); i++)
        msleep(step_ms);
}

int VSMPIoctlGetSiteSurvey(VSMP_ADAPTER *pAd, const IOCTL_CALL &call)
{
    char asked[10] = {};
    const u32 length = std::min<u32>(call.req->length, sizeof asked - 1);
    if (length && !copy_from_user(asked, call.req->pointer, length)) {
        LOG(LOG_CFG, LOG_ERROR, "%s: copy_from_user() fail!!!\n", __func__);
        return -T_EFAULT;
    }
    LOG(LOG_CFG, LOG_TRACE, "%s(): Before check, this_char = %s\n", __func__, asked);
    const u32 start = parse_row_number(asked);
    LOG(LOG_CFG, LOG_TRACE, "%s(): After check, this_char = %s, out = %d\n", __func__, asked, start);
    wait_for_scan_end(pAd);

    const WDEV *wdev = pAd->CommonCfg.dbdc_mode ? wdev_of_request(pAd) : nullptr;
    const u8 modes = wdev ? wdev->PhyMode : WMODE_2G | WMODE_5G;
    const auto shown = [modes](const BSS_ENTRY &bss) {
        return (modes & (is_5g_channel(bss.Channel) ? WMODE_5G : WMODE_2G)) != 0;
    };
    const std::span<const BSS_ENTRY> table(pAd->ScanTab.BssEntry, pAd->ScanTab.BssNr);
    u32 on_5g = 0, rows = 0;
    for (const BSS_ENTRY &bss : table) {
        on_5g += is_5g_channel(bss.Channel);
        rows += shown(bss);
    }

    ReplyText text(pAd, call.req);
    if (rows == 0) {
        text.add("No BssInfo\n");
    } else if (start >= rows) {
        text.add("BssInfo Idx(%d) is out of range(0~%d)\n", start, rows - 1);
    } else {
        text.add("\nTotal=%-4d, 2G=%d, 5G=%d\n", table.size(), table.size() - on_5g, on_5g);
        text.add("%-4s%-4s%-33s%-20s%-23s%-9s%-7s%-7s%-3s%-4s%-5s%-10s\n", "No", "Ch", "SSID", "BSSID", "Security",
                 "Siganl(%)", "W-Mode", " ExtCH", " NT", " WPS", " DPID", " BcnRept");
        u32 number = 0;
        for (const BSS_ENTRY &bss : table)
            if (shown(bss) && number++ >= start && !add_bss_row(text, number - 1, bss))
                break; // The reply is full. The caller can request the remaining rows, beginning with this one.
    }
    const int status = text.send(call.req);
    LOG(LOG_CFG, LOG_TRACE, "VSMPIoctlGetSiteSurvey - wrq->u.data.length = %d\n", call.req->length);
    return status;
}

constexpr PRIV_CMD_ENTRY kSet[] = {{"SiteSurvey", Set_SiteSurvey_Proc}};
constexpr IOCTL_CODE_ROW kCodes[] = {{CMD_VSPRIV_IOCTL_GET_SITE_SURVEY, VSMPIoctlGetSiteSurvey}};

} // namespace

const COMMAND_FILE site_survey_cmds{.set = kSet, .codes = kCodes};
