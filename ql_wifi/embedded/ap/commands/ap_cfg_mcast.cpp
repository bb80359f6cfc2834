// Private commands for the rate of multicast frames, which all BSSs of a band share.
#include "ql_wifi/embedded/common/commands/request_target.h"
#include "ql_wifi/embedded/common/interfaces/bss_record.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>

template <class... Args>
static void log_mcast_message(const char *text, const Args &...args) // printed at every log level
{
    log_args<log_line>(LOG_ANY, LOG_OFF, text, args...);
}

// Returns the BSS for which the command was called. Null: the interface is no BSS in use, and the reason was logged.
static MBSS_ENTRY *bss_of_mcast_command(VSMP_ADAPTER *pAd)
{
    MBSS_ENTRY *bss = bss_of_request(pAd);
    if (!bss)
        log_mcast_message("Do nothing! This device interface is NOT AP mode!\n");
    else if (pAd->OS_Handle->ioctl_if >= pAd->ApCfg.BssidNum)
        log_mcast_message("Invalid device interface!\n");
    else
        return bss;
    return nullptr;
}

// MCS 0 to 3 are the CCK rates with a long preamble. MCS 8 to 11 are the same rates with a short preamble.
static bool is_cck_mcs(u32 mcs) { return (mcs & ~8u) < 4; }

// Sets the rate of group frames for all BSSs of the band, including those that start later. False: the firmware refused
// the rate for a running BSS.
static bool set_group_rate(VSMP_ADAPTER *pAd, const WDEV &issuer, TX_RATE_WORD rate)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const bool is_5g = is_5g_channel(issuer.channel);
    (is_5g ? cfg.McastTransmit5G : cfg.McastTransmit2G) = rate;
    (is_5g ? cfg.McastByCommand5G : cfg.McastByCommand2G) = TRUE;
    bool taken = true;
    for (u32 i = 0; i < pAd->ApCfg.BssidNum; i++) {
        WDEV &wdev = pAd->ApCfg.MBSSID[i].wdev;
        if (is_5g_channel(wdev.channel) != is_5g || send_bss_record_if_changed(pAd, &wdev) == STATUS_OK)
            continue;
        log_mcast_message("Fail to apply the bssinfo, BSSID=%d!\n", i);
        taken = false;
    }
    return taken;
}

static bool Set_McastPhyMode(VSMP_ADAPTER *pAd, char *value)
{
    const MBSS_ENTRY *bss = bss_of_mcast_command(pAd);
    if (!bss)
        return false;
    const WDEV &wdev = bss->wdev;
    const bool is_5g = is_5g_channel(wdev.channel);
    const u8 vht_bw = pAd->CommonCfg.vht_bw;
    const s32 mode = os_str_tol(value, nullptr, 10);
    TX_RATE_WORD rate = configured_group_rate(pAd, &wdev);
    rate.BW = BW_20;
    switch (mode) {
    case MCAST_DISABLE:
        rate = wdev.HTPhyMode;
        rate.BW = BW_20;
        break;
    case MCAST_CCK:
        if (is_5g) {
            log_mcast_message("We could not set CCK mode for multicast frames in 5G band!\n");
            return false;
        }
        rate.MODE = MODE_CCK;
        if (!is_cck_mcs(rate.MCS))
            rate.MCS = 3;
        break;
    case MCAST_OFDM:
        rate.MODE = MODE_OFDM;
        rate.MCS = std::min<u16>(rate.MCS, 7);
        break;
    case MCAST_HTMIX:
        rate.MODE = MODE_HTMIX;
        rate.BW = is_5g && vht_bw ? BW_40 : BW_20;
        break;
    case MCAST_VHT:
        if (!is_5g) {
            log_mcast_message("We could not set VHT mode for multicast frames in 2.4G band!\n");
            return false;
        }
        rate.MODE = MODE_VHT;
        rate.BW = vht_bw & 3;
        rate.MCS = std::min<u16>(rate.MCS, 9);
        break;
    default:
        log_mcast_message("unknown Muticast PhyMode %d.\n", mode);
        log_mcast_message("0:Disable, 1:CCK, 2:OFDM, 3:HTMIX, 4:VHT.\n");
        return false;
    }
    return set_group_rate(pAd, wdev, rate);
}

static bool Set_McastMcs(VSMP_ADAPTER *pAd, char *value)
{
    const MBSS_ENTRY *bss = bss_of_mcast_command(pAd);
    if (!bss)
        return false;
    const u8 mcs = u8(os_str_tol(value, nullptr, 10));
    TX_RATE_WORD rate = configured_group_rate(pAd, &bss->wdev);
    if (mcs >= 16)
        log_mcast_message("Mcs must be in range of 0 to 15\n");
    else if (rate.MODE == MODE_CCK && !is_cck_mcs(mcs))
        log_mcast_message("MCS must in range of 0 ~ 3 and 8 ~ 11 for CCK Mode.\n");
    else if (rate.MODE == MODE_OFDM && mcs > 7)
        log_mcast_message("MCS must in range from 0 to 7 for OFDM Mode.\n");
    else if (rate.MODE == MODE_VHT && mcs > 9)
        log_mcast_message("MCS must in range from 0 to 9 for VHT Mode.\n");
    else {
        rate.MCS = mcs & 0x3F;
        return set_group_rate(pAd, bss->wdev, rate);
    }
    return false;
}

static bool Show_McastRate(VSMP_ADAPTER *pAd, char *)
{
    const MBSS_ENTRY *bss = bss_of_mcast_command(pAd);
    if (!bss)
        return false;
    const TX_RATE_WORD rate = configured_group_rate(pAd, &bss->wdev);
    log_mcast_message("Mcast PhyMode = %d\n", u32(rate.MODE));
    log_mcast_message("Mcast Mcs = %d\n", u32(rate.MCS));
    log_mcast_message("Mcast BW = %d\n", u32(rate.BW));
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"McastPhyMode", Set_McastPhyMode},
    {"McastMcs", Set_McastMcs},
};
static constexpr PRIV_CMD_ENTRY kShow[] = {
    {"mcastrate", Show_McastRate},
};
const COMMAND_FILE ap_cfg_mcast_cmds{.set = kSet, .show = kShow};
