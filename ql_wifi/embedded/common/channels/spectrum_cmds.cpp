// Private commands that request measurements and transmit powers from stations, and limit our own transmit power.
#include "ql_wifi/embedded/common/channels/spectrum.h"
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/frames/action.h"
#include "ql_wifi/embedded/common/frames/ieee80211.h"
#include "ql_wifi/embedded/common/frames/mgmt_frame.h"
#include "ql_wifi/embedded/common/power/tx_power.h"
#include "ql_wifi/embedded/common/power/tx_power_cfg.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

// --- requests to stations -------------------------------------------------------------------------------------------
// Receiver and sender addresses of a request. The private command names the receiver by its WCID. WCID 0 means all
// stations of the command's BSS, for example of vn0 in "iwpriv vn0 set TpcReq=0".
struct MeasurementTarget {
    const u8 *addr; // null: no station or root access point has this WCID
    FrameSender from;
};
static MeasurementTarget find_measurement_target(VSMP_ADAPTER *pAd, s32 wcid, const char *caller)
{
    const MBSS_ENTRY *bss = wcid == 0 ? bss_of_request(pAd) : nullptr;
    if (bss)
        return {BROADCAST_ADDR, {bss->wdev.if_addr, bss->wdev.bssid}};
    if (wcid > 0 && wcid < s32(MAX_LEN_OF_MAC_TABLE) && is_active_peer(&pAd->MacTab.Content[wcid]))
        return {pAd->MacTab.Content[wcid].Addr, find_own_addresses_for_peer(pAd, &pAd->MacTab.Content[wcid])};
    LOG(LOG_CFG, LOG_ERROR, "%s: unknow sta of Aid(%d)\n", caller, wcid);
    return {};
}

struct MeasureRequest {
    u8 token;
    le16 repetitions;
    u8 id, length, measure_token, mode, type;
    u8 channel, start[8];
    le16 duration;
};
WIRE_SIZE(MeasureRequest, 19);

static bool Set_MeasureReq_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr u8 measure_request = 38;
    constexpr s32 last_type = 3;
    s32 field[] = {1, 0, 1};
    parse_number_list(value, field, "-", 16);
    const auto [aid, type, channel] = field;
    if (type < 0 || type > last_type) {
        LOG(LOG_CFG, LOG_ERROR, "%s: unknow MeasureReqType(%d)\n", __func__, type);
        return false;
    }
    LOG(LOG_CFG, LOG_TRACE, "%s::Aid = %d, MeasureReqType=%d MeasureCh=%d\n", __func__, aid, type, channel);
    const MeasurementTarget asked = find_measurement_target(pAd, aid, __func__);
    if (!asked.addr)
        return false;

    const u8 token = RandomByte(pAd);
    MeasureReqInsert(pAd, token);
    const MeasureRequest request{.token = token,
                                 .repetitions = 1,
                                 .id = measure_request,
                                 .length = 14,
                                 .measure_token = token,
                                 .mode = 2,
                                 .type = u8(type),
                                 .channel = u8(channel),
                                 .start = {},
                                 .duration = 2000};
    const Status status = send_action_frame(pAd, asked.addr, asked.from, {CATEGORY_RADIO, 0, &request, sizeof request});
    if (status == STATUS_NO_RESOURCE)
        LOG(LOG_CFG, LOG_TRACE, "%s() allocate memory failed \n", __func__);
    return status == STATUS_OK;
}

static bool Set_TpcReq_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const s32 wcid = os_str_tol(value, nullptr, 16);
    const MeasurementTarget asked = find_measurement_target(pAd, wcid, __func__);
    if (!asked.addr)
        return false;
    LOG(LOG_CFG, LOG_TRACE, "%s::wcid = %d\n", __func__, wcid);
    const u8 token = RandomByte(pAd);
    TpcReqInsert(pAd, token);
    return EnqueueTPCReq(pAd, asked.addr, token, asked.from) == STATUS_OK;
}

static bool Set_TpcReqByAddr_Proc(VSMP_ADAPTER *pAd, char *value)
{
    u8 addr[ADDR_LEN];
    const char *rest = parse_colon_mac(value, addr);
    if (!rest || *rest)
        return false;
    const u8 token = RandomByte(pAd);
    LOG(LOG_CFG, LOG_TRACE, "%s: TpcReqToken = %d (0x%02X)\n", __func__, token, token);
    TpcReqInsert(pAd, token);
    return EnqueueTPCReq(pAd, addr, token) == STATUS_OK;
}

// --- our own transmit power -----------------------------------------------------------------------------------------
// Returns an interface on the channel to which the power constraint applies: the first BSS on 5 GHz, because only 5 GHz
// beacons contain the constraint. Without such a BSS, returns the interface of station table entry 0.
static const WDEV *find_power_constraint_wdev(const VSMP_ADAPTER *pAd)
{
    for (const WDEV *wdev : pAd->wdev_list)
        if (wdev && wdev->wdev_type == WDEV_TYPE_AP && HcIsRadioAcq(wdev) && is_5g_channel(wdev->channel))
            return wdev;
    return pAd->MacTab.Content[0].wdev;
}

// Private command "PwrConstraint": sets the power constraint that beacons announce to stations, and limits our own
// transmit power in the same way.
static bool Set_PwrConstraint(VSMP_ADAPTER *pAd, char *value)
{
    static constexpr struct {
        s32 below;
        u8 percentage;
    } kSteps[] = {{0, 100}, {1, 70}, {4, 50}, {6, 20}, {10, 10}, {13, 5}};
    const WDEV *wdev = find_power_constraint_wdev(pAd);
    if (!wdev)
        return false;
    constexpr s32 max_constraint_db = 127; // a larger value would overflow the s8 in the calculation of `excess`
    const s32 decibels = os_str_tol(value, nullptr, 10);
    const u8 channel = wdev->channel;
    const u8 band = HcGetBandByWdev(wdev);
    u32 &percentage = pAd->CommonCfg.TxPowerPercentage[band];
    const u8 most = GetRegulatoryMaxTxPwr(pAd, channel);
    const s8 now = VSMP_GetTxPwr(pAd, pAd->MacTab.Content[0].HTPhyMode, channel);
    const s32 excess = now - s8(most - decibels) + tx_power_reduction_db(percentage);
    LOG(LOG_CFG, LOG_OFF, "MaxTxPwr=%d, CurTxPwr=%d, DaltaPwr=%d\n", most, now, excess);
    const auto *step = std::find_if(kSteps, std::end(kSteps), [excess](const auto &s) { return s.below > excess; });
    if (step == std::end(kSteps) || decibels < 0 || decibels > max_constraint_db) {
        LOG(LOG_CFG, LOG_ERROR, "Power constraint value be in range from 0 to 13dB\n");
        return false;
    }
    percentage = std::min<u32>(step->percentage, pAd->CommonCfg.TxPowerConfigured[band]);
    if (!apply_tx_power_by_channel_switch(pAd, wdev))
        return false;
    pAd->CommonCfg.PwrConstraint = u8(decibels);
    apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS);
    return true;
}

static bool print_tpc_ctrl_usage()
{
    for (const char *line : {"usage format is [band:power:channel], power unit is 0.5 dBm\n\n", "e.g.\n\n",
                             "iwpriv vn0 set TpcCtrl=0:62:6\n", "means (band 0), (31 dBm), (channel 6)\n\n",
                             "iwpriv vn0 set TpcCtrl=1:10:100\n", "means (band 1), (5 dBm), (channel 100)\n\n"})
        LOG(LOG_CFG, LOG_ERROR, line);
    return false;
}

static bool Set_TpcCtrl_Proc(VSMP_ADAPTER *pAd, char *value)
{
    constexpr s32 most = 63;
    s32 field[3] = {};
    if (std::count(value, value + std::strlen(value), ':') != 2)
        return print_tpc_ctrl_usage();
    parse_number_list(value, field, ":");
    const auto [band, wanted, channel] = field;
    const s8 power = s8(wanted < 0 || wanted > most ? most : wanted);
    LOG(LOG_CFG, LOG_ERROR, "BandIdx=%d, Power=%d, CentCh=%d\n", u8(band), power, u8(channel));
    return TxPowerTpcFeatureForceCtrl(pAd, power, u8(band), u8(channel));
}

static bool Set_TpcEnable_Proc(VSMP_ADAPTER *pAd, char *value)
{
    u8 &on = pAd->CommonCfg.b80211TPC;
    const u8 wanted = os_str_tol(value, nullptr, 10) != 0;
    LOG(LOG_CFG, LOG_OFF, "%s(): %d -> %d\n", __func__, on, wanted);
    on = wanted;
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"MeasureReq", Set_MeasureReq_Proc},  {"TpcReq", Set_TpcReq_Proc},   {"TpcReqByAddr", Set_TpcReqByAddr_Proc},
    {"PwrConstraint", Set_PwrConstraint}, {"TpcCtrl", Set_TpcCtrl_Proc}, {"TpcEn", Set_TpcEnable_Proc},
};
const COMMAND_FILE spectrum_cmds{.set = kSet};
