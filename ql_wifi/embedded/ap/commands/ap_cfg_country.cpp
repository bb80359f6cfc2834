// Private commands that set the country in which the access point is used.
#include "ql_wifi/embedded/common/channels/channel_tables.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/profile/cmm_profile.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/private_commands.h"

#include <algorithm>
#include <cstring>

static bool Set_CountryCode_Proc(VSMP_ADAPTER *pAd, char *code)
{
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    if (std::strlen(code) == 2) {
        VSMPSetCountryCode(pAd, code);
    } else {
        os_zero_mem(cfg.CountryCode, sizeof cfg.CountryCode);
        cfg.CountryCodeSet = FALSE;
    }
    apply_setting_changes(pAd, nullptr, UPDATE_ALL_BEACONS);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryCode_Proc::(bCountryFlag=%d, CountryCode=%s)\n", cfg.CountryCodeSet,
        cfg.CountryCode);
    return true;
}

// Returns the first country whose name begins with the text, or null. The text may begin with a quotation mark.
static const COUNTRY *find_country_by_prefix(const char *text)
{
    const std::size_t len = std::strlen(text);
    const auto begins = [=](const COUNTRY &country) {
        char quoted[40];
        os_format(quoted, "\"%s\"", country.Name);
        return std::strncmp(country.Name, text, len) == 0 || std::strncmp(quoted, text, len) == 0;
    };
    const auto found = std::find_if(allCountry.begin(), allCountry.end(), begins);
    return found == allCountry.end() ? nullptr : &*found;
}

// Stores the country's code and channel regions. The channels themselves change only when BuildChannelList() runs the
// next time.
static bool Set_CountryString_Proc(VSMP_ADAPTER *pAd, char *name)
{
    constexpr u32 least = 4, most = 38;
    constexpr u8 fixed = 0x80;
    COMMON_CONFIG &cfg = pAd->CommonCfg;
    const std::size_t len = std::strlen(name);
    if (len < least) {
        LOG(LOG_CFG, LOG_ERROR, "Set_CountryString_Proc::Parameter of CountryString are too short !\n");
        return false;
    }
    std::transform(name, name + len, name, [](char ch) { return ch >= 'a' && ch <= 'z' ? char(ch - 'a' + 'A') : ch; });

    const COUNTRY *country = len > most ? nullptr : find_country_by_prefix(name);
    const bool has_2g = HcIsRfSupport(pAd, RF_CAP_2G), has_5g = HcIsRfSupport(pAd, RF_CAP_5G);
    const bool set_2g = country && has_2g && country->Has2G, set_5g = country && has_5g && country->Has5G;
    if (country && has_2g && !set_2g)
        LOG(LOG_CFG, LOG_TRACE, "The Country are not Support G Band Channel\n");
    if (country && has_5g && !set_5g)
        LOG(LOG_CFG, LOG_TRACE, "The Country are not Support A Band Channel\n");
    if (!set_2g && !set_5g) {
        LOG(LOG_CFG, LOG_ERROR, "Set_CountryString_Proc::Parameters out of range\n");
        return false;
    }
    if ((set_2g && (cfg.CountryRegion & fixed)) || (set_5g && (cfg.CountryRegionABand & fixed))) {
        LOG(LOG_CFG, LOG_ERROR, "Set_CountryString_Proc::parameter of CountryRegion in eeprom is programmed \n");
        return false;
    }

    if (set_2g)
        cfg.CountryRegion = country->Region2G;
    if (set_5g)
        cfg.CountryRegionABand = country->Region5G;
    VSMPSetCountryCode(pAd, country->Code);
    LOG(LOG_CFG, LOG_TRACE, "Set_CountryString_Proc::(CountryString=%s CountryRegin=%d CountryCode=%s)\n",
        country->Name, cfg.CountryRegion, cfg.CountryCode);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"CountryCode", Set_CountryCode_Proc, CMD_FOR_BSS},
    {"CountryString", Set_CountryString_Proc, CMD_FOR_BSS},
};
const COMMAND_FILE ap_cfg_country_cmds{.set = kSet};
