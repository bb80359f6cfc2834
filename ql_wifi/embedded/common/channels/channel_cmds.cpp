// Private commands that say which channels there are, and which one is used.
#include "ql_wifi/embedded/ap/radar/ap_dfs.h"
#include "ql_wifi/embedded/common/channels/channel.h"
#include "ql_wifi/embedded/common/channels/set_channel.h"
#include "ql_wifi/embedded/common/commands/cmm_cfg.h"
#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"

static int Set_Channel_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (WDEV *wdev = wdev_of_request(pAd))
        return vsmp_set_channel(pAd, wdev, u8(os_str_tol(value, nullptr, 10)));
    LOG(LOG_CFG, LOG_ERROR, "%s: wdev == NULL! if_type %d, if_idx = %d\n", __func__, pAd->OS_Handle->ioctl_if_type,
        pAd->OS_Handle->ioctl_if);
    return FALSE;
}

// A channel in use that the new region lacks stays until the next "Channel".
static int set_region(VSMP_ADAPTER *pAd, const char *value, u8 band)
{
    if (!VS_CfgSetCountryRegion(pAd, value, band))
        return FALSE;
    DfsSetCountryRegion(pAd);
    BuildChannelList(pAd);
    return TRUE;
}

static int Set_CountryRegion_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const int taken = set_region(pAd, value, REGION_2G);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryRegion_Proc::(CountryRegion=%d)\n", pAd->CommonCfg.CountryRegion);
    return taken;
}

static int Set_CountryRegionABand_Proc(VSMP_ADAPTER *pAd, char *value)
{
    const int taken = set_region(pAd, value, REGION_5G);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryRegionABand_Proc::(CountryRegion=%d)\n", pAd->CommonCfg.CountryRegionABand);
    return taken;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"Channel", Set_Channel_Proc},
    {"CountryRegion", Set_CountryRegion_Proc},
    {"CountryRegionABand", Set_CountryRegionABand_Proc},
    {"IEEE80211H",
     set_value<VALUE_ROW{
         .field = &COMMON_CONFIG::IEEE80211H, .most = 1, .line = "Set_IEEE80211H_Proc::(IEEE80211H=%d)\n"}>},
};
const COMMAND_FILE channel_cmds{.set = kSet};
