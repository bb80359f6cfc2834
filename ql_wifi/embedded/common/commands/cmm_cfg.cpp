#include "ql_wifi/embedded/common/commands/cmm_cfg.h"

#include "ql_wifi/embedded/common/channels/channel_tables.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/radio/wmode.h"
#include "ql_wifi/os/linux/lock.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <cstring>

// --- wireless modes ------------------------------------------------------------------------------------------------
static constexpr u8 kWmodes[] = {
    // index: value of the setting WirelessMode
    WMODE_B | WMODE_G,
    WMODE_B,
    WMODE_A,
    WMODE_A | WMODE_B | WMODE_G,
    WMODE_G,
    WMODE_A | WMODE_2G | WMODE_AN,
    WMODE_GN,
    WMODE_G | WMODE_GN,
    WMODE_A | WMODE_AN,
    WMODE_2G,
    WMODE_A | WMODE_G | WMODE_GN | WMODE_AN,
    WMODE_AN,
    WMODE_2G | WMODE_5G,
    WMODE_5G | WMODE_G | WMODE_GN,
    WMODE_5G,
    WMODE_AN | WMODE_AC,
    0,
};

u8 cfgmode_2_wmode(u8 cfg_mode)
{
    LOG(LOG_CFG, LOG_OFF, "cfg_mode=%d\n", cfg_mode);
    return cfg_mode < std::size(kWmodes) ? kWmodes[cfg_mode] : 0;
}

u8 wmode_2_cfgmode(u8 wmode)
{
    for (u32 cfg_mode = 0; cfg_mode < std::size(kWmodes); cfg_mode++)
        if (kWmodes[cfg_mode] == wmode)
            return u8(cfg_mode);
    LOG(LOG_CFG, LOG_ERROR, "%s(): Cannot get cfgmode by wmode(%x)\n", __func__, wmode);
    return 0;
}

void wmode_valid_and_correct(VSMP_ADAPTER *pAd, u8 *wmode)
{
    constexpr u8 all = WMODE_2G | WMODE_5G;
    constexpr struct {
        u8 modes;
        u32 needs; // PHY_CAP_*
    } tests[] = {
        {WMODE_5G, PHY_CAP_5G},
        {WMODE_2G, PHY_CAP_24G},
        {WMODE_GN | WMODE_AN, PHY_CAP_HT},
        {WMODE_AC, PHY_CAP_VHT},
    };

    if (*wmode == 0)
        *wmode = all;
    for (const auto &test : tests) {
        if (!(*wmode & test.modes) || (pAd->chipCap.phy_feature_flags & test.needs))
            continue;
        *wmode &= u8(~test.modes);
        break;
    }
    if (*wmode == 0)
        *wmode = all;
}

bool VS_CfgSetWirelessMode(VSMP_ADAPTER *pAd, const char *text, WDEV *wdev)
{
    u8 wmode = cfgmode_2_wmode(u8(parse_number(text)));
    wmode_valid_and_correct(pAd, &wmode);
    if (wmode_band_equal(wdev->PhyMode, wmode))
        LOG(LOG_CFG, LOG_OFF, "wmode_band_equal(): Band Equal!\n");
    else
        LOG(LOG_CFG, LOG_OFF, "wmode_band_equal(): Band Not Equal!\n");
    wdev->PhyMode = pAd->CommonCfg.CfgMode = wmode;

    if (!log_wanted(LOG_CFG, LOG_TRACE))
        return true;
    char *names = wmode_2_str(wmode);
    LOG(LOG_CFG, LOG_TRACE, "%s(): Set WMODE=%s(0x%x)\n", __func__, names, wmode);
    if (names)
        os_free_mem(names);
    return true;
}

bool VS_CfgSetMbssWirelessMode(VSMP_ADAPTER *pAd, const char *text)
{
    // index: the two lowest bits of phy_feature_flags
    constexpr const char *bands[] = {"Invalid", "2.4G", "5G", "2.4G/5G"};
    const s32 cfg_mode = parse_number(text);
    const u8 wmode = cfgmode_2_wmode(u8(cfg_mode));
    const u32 caps = pAd->chipCap.phy_feature_flags;

    const bool no_5g = (wmode & WMODE_5G) && !(caps & PHY_CAP_5G);
    const bool no_2g = (wmode & WMODE_2G) && !(caps & PHY_CAP_24G);
    if (wmode == 0 || no_5g || no_2g) {
        LOG(LOG_CFG, LOG_ERROR, "%s(): Invalid wireless mode(%d, wmode=0x%x), ChipCap(%s)\n", __func__, cfg_mode, wmode,
            bands[caps & 3]);
        return false;
    }
    if ((wmode & WMODE_5G) && (wmode & WMODE_2G) && pAd->CommonCfg.dbdc_mode) {
        LOG(LOG_CFG, LOG_ERROR, "AP cannot support 2.4G/5G band mxied mode!\n");
        return false;
    }
    pAd->CommonCfg.CfgMode = wmode;
    return true;
}

// --- regions, addresses and rates ----------------------------------------------------------------------------------
bool VS_CfgSetCountryRegion(VSMP_ADAPTER *pAd, const char *text, u8 band)
{
    constexpr u8 programmed = 0x80;
    u8 &stored = band == REGION_2G ? pAd->CommonCfg.CountryRegion : pAd->CommonCfg.CountryRegionABand;
    const s32 region = parse_number(text);
    if (flags_any(&pAd->Flags, fVSMP_ADAPTER_INITIALIZED) && (stored & programmed)) {
        LOG(LOG_CFG, LOG_ERROR, "CfgSetCountryRegion():CountryRegion in eeprom was programmed\n");
        return false;
    }

    const bool in_2g = band == REGION_2G && channels_of_region_2g(u32(region));
    const bool in_5g = band == REGION_5G && channels_of_region_5g(u32(region));
    if (in_2g || in_5g) {
        stored = u8(region);
        return true;
    }
    LOG(LOG_CFG, LOG_ERROR, "CfgSetCountryRegion():region(%ld) out of range!\n", region);
    return false;
}

bool VS_CfgSetMacAddress(VSMP_ADAPTER *pAd, const char *text, u32 bss)
{
    const u32 len = u32(std::strlen(text));
    if (len != MAC_TEXT_LEN) {
        LOG(LOG_CFG, LOG_ERROR, "%s : invalid length (%d)\n", __func__, len);
        return false;
    }
    u8 addr[ADDR_LEN];
    if (!parse_unicast_mac(text, addr)) {
        LOG(LOG_CFG, LOG_ERROR, "%s : invalid mac setting \n", __func__);
        return false;
    }

    if (bss == 0) {
        os_move_mem(pAd->CurrentAddress, addr, ADDR_LEN);
        pAd->bLocalAdminMAC = TRUE;
    } else if (bss < MAX_MBSSID_NUM) {
        os_move_mem(pAd->MbssAddress[bss], addr, ADDR_LEN);
    }
    return true;
}

bool VS_CfgSetShortSlot(VSMP_ADAPTER *pAd, const char *text)
{
    const s32 on = parse_number(text);
    if (on != 0 && on != 1)
        return false;
    os_fill_mem(pAd->CommonCfg.bUseShortSlotTime, HDEV_BAND_NUM, u8(on));
    return true;
}

bool VS_CfgSetAutoFallBack(VSMP_ADAPTER *pAd, const char *text)
{
    const u8 on = u8(parse_number(text)) ? TRUE : FALSE;
    AsicSetAutoFallBack(pAd, on);
    LOG(LOG_CFG, LOG_TRACE, "VS_CfgSetAutoFallBack::(AutoFallBack=%d)\n", on);
    return true;
}

void set_ba_cap(VSMP_ADAPTER *pAd, u32 field, u32 value)
{
    pAd->CommonCfg.BACapability = word_with_field(pAd->CommonCfg.BACapability, field, value);
}

void set_ba_cap_and_config(VSMP_ADAPTER *pAd, u32 field, u32 value)
{
    set_ba_cap(pAd, field, value);
    pAd->CommonCfg.REGBACapability = word_with_field(pAd->CommonCfg.REGBACapability, field, value);
}

void set_auto_ba_enabled(VSMP_ADAPTER *pAd, bool on)
{
    constexpr u32 immediate = 1, not_used = 2;
    set_ba_cap_and_config(pAd, BA_CAP_AUTO, on);
    set_ba_cap_and_config(pAd, BA_CAP_POLICY, on ? immediate : not_used);
}

u8 VS_CfgSetFixedTxPhyMode(const char *text)
{
    if (vsstrcasecmp(text, "OFDM"))
        return FIXED_TXMODE_OFDM;
    if (vsstrcasecmp(text, "CCK"))
        return FIXED_TXMODE_CCK;
    return vsstrcasecmp(text, "VHT") ? FIXED_TXMODE_VHT : FIXED_TXMODE_HT;
}

u8 VS_CfgSetTxMCSProc(const char *text, u8 *automatic)
{
    const s32 mcs = parse_number(text);
    const bool fixed = (mcs >= 0 && mcs <= 23) || mcs == 32;
    *automatic = !fixed;
    return fixed ? u8(mcs) : MCS_AUTO;
}

bool VS_CfgSetWscPinCode(VSMP_ADAPTER *, const char *text, WSC_CTRL *wsc)
{
    const u32 digits = os_str_spn(text, "0123456789");
    const u32 pin = u32(parse_number(text));
    const u8 len = std::strlen(text) == 4 ? 4 : 8;
    // PIN 0 is refused. WPS uses it for the push button, so a station could join without knowing a PIN.
    const bool stands_for_button = pin == 0;
    if (digits == 0 || digits > 8 || text[digits] || stands_for_button || (len == 8 && !ValidateChecksum(pin))) {
        LOG(LOG_CFG, LOG_ERROR, "%s(): the PIN is invalid\n", __func__);
        return false;
    }
    wsc->WscEnrolleePinCode = pin;
    wsc->WscEnrolleePinCodeLen = len;
    LOG(LOG_CFG, LOG_TRACE, "%s(): the PIN is set\n", __func__);
    return true;
}

// --- texts -----------------------------------------------------------------------------------------------------------
const char *get_phymode_str(u8 mode)
{
    constexpr const char *names[] = {"CCK", "OFDM", "HTMIX", "GF", "VHT"};
    return mode < std::size(names) ? names[mode] : "N/A";
}

const char *GetEncryptType(u8 type)
{
    constexpr struct {
        u8 type;
        const char *name;
    } names[] = {{0, "WEP"}, {1, "NONE"}, {4, "TKIP"}, {6, "AES"}, {11, "TKIPAES"}};
    for (const auto &row : names)
        if (row.type == type)
            return row.name;
    return "UNKNOW";
}

const char *GetAuthMode(u8 mode)
{
    constexpr const char *names[] = {"OPEN",    "SHARED", "AUTOWEP", "WPA",      "WPAPSK",
                                     "WPANONE", "WPA2",   "WPA2PSK", "WPA1WPA2", "WPA1PSKWPA2PSK"};
    return mode < std::size(names) ? names[mode] : "UNKNOW";
}

static u32 copy_text(char *buf, const char *text)
{
    const u32 len = u32(std::strlen(text));
    os_move_mem(buf, text, len + 1);
    return len;
}

u32 bw_2_str(u8 bw, char *buf)
{
    constexpr const char *names[] = {"20", "20/40", "20/40/80", "20/40/80/160C", "10", "5", "20/40/80/160NC"};
    return copy_text(buf, bw < std::size(names) ? names[bw] : "Invaild");
}

u32 extcha_2_str(u8 ext_cha, char *buf)
{
    switch (ext_cha) {
    case EXT_CHA_NONE:
        return copy_text(buf, "NONE");
    case EXT_CHA_ABOVE:
        return copy_text(buf, "ABOVE");
    case EXT_CHA_BELOW:
        return copy_text(buf, "BELOW");
    case EXT_CHA_UNASSIGNED:
        return copy_text(buf, "Not assignment");
    default:
        return copy_text(buf, "Invaild");
    }
}
