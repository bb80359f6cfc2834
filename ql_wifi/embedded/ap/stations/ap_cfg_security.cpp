// Private commands for the security of a BSS: authentication mode and cipher, renewal of group keys, cached PMKs, and
// the settings of the 802.1X daemon.
#include "ql_wifi/embedded/ap/stations/ap_pmkid.h"
#include "ql_wifi/embedded/common/commands/value_cmds.h"
#include "ql_wifi/embedded/common/profile/profile_text.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/embedded/security/sec_profile.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/private_commands.h"

#include <cstring>

static SEC_CONFIG *sec_config_of_request(VSMP_ADAPTER *pAd) // null: the BSS doesn't exist
{
    MBSS_ENTRY *bss = bss_with_index_of_request(pAd);
    return bss ? &bss->wdev.SecConfig : nullptr;
}

// Sets the authentication mode, the cipher or both, depending on what `text` names. A running BSS uses them after its
// next start.
static bool Set_AP_WpaMixPairCipher_Proc(VSMP_ADAPTER *pAd, char *text)
{
    if (!sec_config_of_request(pAd) || is_mixed_cipher_none(text))
        return false;
    const bool mode = Set_SecAuthMode_Proc(pAd, text), cipher = Set_SecEncrypType_Proc(pAd, text);
    return mode || cipher;
}

// --- renewal of keys ------------------------------------------------------------------------------------------------
static bool Set_AP_RekeyMethod_Proc(VSMP_ADAPTER *pAd, char *text)
{
    SEC_CONFIG *sec = sec_config_of_request(pAd);
    const bool by_time = vsstrcasecmp(text, "TIME"), by_packets = vsstrcasecmp(text, "PKT");
    if (!sec || (!by_time && !by_packets))
        return false;
    sec->RekeyMethod = by_time ? REKEY_METHOD_TIME : REKEY_METHOD_PKT;
    apply_setting_changes(pAd, wdev_of_request(pAd), UPDATE_REKEY_TIMER);
    LOG(LOG_CFG, LOG_TRACE, "I/F(%s%d) GroupKey ReKeyMethod=%x\n", "vn", pAd->OS_Handle->ioctl_if, sec->RekeyMethod);
    return true;
}

static bool Set_AP_PMKCachePeriod_Proc(VSMP_ADAPTER *pAd, char *text)
{
    // A period above 248 days would overflow: times are compared as signed 32-bit numbers of ticks.
    constexpr u32 ticks_per_minute = 6000, max_minutes = 0x7FFFFFFF / ticks_per_minute;
    MBSS_ENTRY *bss = bss_of_request(pAd);
    const u32 minutes = u32(parse_number(text));
    if (!bss || minutes > max_minutes)
        return false;
    bss->PMKCachePeriod = minutes * ticks_per_minute;
    LOG(LOG_CFG, LOG_TRACE, "I/F(vn%d) Set_AP_PMKCachePeriod_Proc=%ld\n", bss->wdev.func_idx, bss->PMKCachePeriod);
    return true;
}

// --- cached PMKs -----------------------------------------------------------------------------------------------------
static bool Set_DeletePMKID_Proc(VSMP_ADAPTER *pAd, char *bss)
{
    delete_cached_pmks(pAd, u8(parse_number(bss)));
    return true;
}

static bool Set_DumpPMKID_Proc(VSMP_ADAPTER *pAd, char *value)
{
    if (parse_number(value) != 1)
        return true;
    for (u32 i = 0; i < MAX_PMKID_CACHE; i++) {
        const PMKID_CACHE_ENTRY &entry = pAd->ApCfg.PMKIDCache[i];
        if (entry.Valid)
            LOG(LOG_CFG, LOG_OFF, "Cacheidx = %d, Mbssidx = %d, Mac = %pM\n", i, entry.BssIndex, entry.MAC);
    }
    return true;
}

// --- the 802.1X daemon ----------------------------------------------------------------------------------------------
// Stores an interface name for the 802.1X daemon. The name has a length instead of a terminating zero.
template <u8 (SEC_CONFIG::*Name)[16], u8 SEC_CONFIG::*Length, VALUE_LINE LINE>
static bool set_dot1x_interface_name(VSMP_ADAPTER *pAd, char *text)
{
    SEC_CONFIG *sec = sec_config_of_request(pAd);
    const std::size_t len = std::strlen(text);
    if (!sec || len == 0 || len > sizeof(sec->*Name))
        return false;
    sec->*Length = u8(len);
    os_move_mem(sec->*Name, text, u32(len));
    LOG(LOG_CFG, LOG_TRACE, LINE.text, text, len);
    return true;
}

static bool Set_OwnIPAddr_Proc(VSMP_ADAPTER *pAd, char *text)
{
    SEC_CONFIG *sec = sec_config_of_request(pAd);
    u32 addr;
    if (!sec || !vsinet_aton(text, &addr))
        return false;
    SetWdevOwnIPAddr(sec, text);
    return true;
}

static bool Set_IappPID_Proc(VSMP_ADAPTER *pAd, char *text)
{
    pAd->OS_Handle->IappPid = u32(parse_number(text));
    return true;
}

// Calls "take" for each item of a list such as "first;second", with the index of the server that the item is for. If
// "take" refuses an item, the next item gets the same index. False: no item was accepted.
template <class Take>
static bool for_each_radius_server(VSMP_ADAPTER *pAd, char *text, Take take)
{
    SEC_CONFIG *sec = sec_config_of_request(pAd);
    char *items[std::size(SEC_CONFIG{}.radius_srv_info)] = {};
    const u32 num = sec ? std::min<u32>(split_text(text, ";", items), std::size(items)) : 0;
    u32 taken = 0;
    for (u32 i = 0; i < num; i++)
        if (take(*sec, taken, items[i]))
            taken++;
    return taken != 0;
}

static bool Set_RADIUS_Server_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return for_each_radius_server(pAd, text, [pAd](SEC_CONFIG &sec, u32 i, const char *item) {
        u32 addr;
        if (!vsinet_aton(skip_blanks(item), &addr))
            return false;
        if (sec.radius_srv_info[i].radius_ip != addr) // stations must authenticate with the new server
            delete_cached_pmks(pAd, pAd->OS_Handle->ioctl_if);
        sec.radius_srv_info[i].radius_ip = addr;
        sec.radius_srv_num = u8(i + 1);
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d), radius_ip(seq-%d)=%s\n", pAd->OS_Handle->ioctl_if, i, item);
        return true;
    });
}

static bool Set_RADIUS_Port_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return for_each_radius_server(pAd, text, [pAd](SEC_CONFIG &sec, u32 i, const char *item) {
        if (i >= sec.radius_srv_num)
            return false;
        sec.radius_srv_info[i].radius_port = u32(parse_number(item));
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d), radius_port(seq-%d)=%d\n", pAd->OS_Handle->ioctl_if, i,
            sec.radius_srv_info[i].radius_port);
        return true;
    });
}

static bool Set_RADIUS_Key_Proc(VSMP_ADAPTER *pAd, char *text)
{
    return for_each_radius_server(pAd, text, [pAd](SEC_CONFIG &sec, u32 i, const char *item) {
        RADIUS_SRV_INFO &server = sec.radius_srv_info[i];
        const std::size_t len = std::strlen(item);
        if (i >= sec.radius_srv_num || len == 0 || len > sizeof server.radius_key)
            return false;
        server.radius_key_len = u8(len);
        os_move_mem(server.radius_key, item, u32(len));
        LOG(LOG_CFG, LOG_TRACE, "IF(vn%d), radius_key(seq-%d), len=%d\n", pAd->OS_Handle->ioctl_if, i, len);
        return true;
    });
}

static constexpr PRIV_CMD_ENTRY kSet[] = {
    {"WpaMixPairCipher", Set_AP_WpaMixPairCipher_Proc, CMD_FOR_BSS},
    {"RekeyInterval",
     run_setting_command<VALUE_ROW{.field = &SEC_CONFIG::RekeyInterval,
                                   .least = 10,
                                   .most = 67108862,
                                   .otherwise = 3600,
                                   .line = "I/F(vn%d) GroupKey ReKeyInterval=%ld seconds\n",
                                   .then = UPDATE_REKEY_TIMER}>,
     CMD_FOR_BSS},
    {"RekeyMethod", Set_AP_RekeyMethod_Proc, CMD_FOR_BSS},
    {"PMKCachePeriod", Set_AP_PMKCachePeriod_Proc, CMD_FOR_BSS},
    {"IEEE8021X",
     run_setting_command<VALUE_ROW{
         .field = &SEC_CONFIG::IEEE8021X, .most = 1, .otherwise = 1, .line = "I/F(vn%d) IEEE8021X=%d\n"}>,
     CMD_FOR_BSS},
    {"PreAuth",
     run_setting_command<VALUE_ROW{
         .field = &SEC_CONFIG::PreAuth, .most = 1, .otherwise = 1, .line = "I/F(vn%d) PreAuth=%d\n"}>,
     CMD_FOR_BSS},
    {"EAPifname",
     set_dot1x_interface_name<&SEC_CONFIG::EAPifname, &SEC_CONFIG::EAPifname_len, VALUE_LINE("EAPifname=%s, len=%d\n")>,
     CMD_FOR_BSS},
    {"PreAuthifname",
     set_dot1x_interface_name<&SEC_CONFIG::PreAuthifname, &SEC_CONFIG::PreAuthifname_len,
                              VALUE_LINE("PreAuthifname=%s, len=%d\n")>,
     CMD_FOR_BSS},
    {"own_ip_addr", Set_OwnIPAddr_Proc, CMD_FOR_BSS},
    {"IappPID", Set_IappPID_Proc},
    {"DeletePMKID", Set_DeletePMKID_Proc},
    {"DumpPMKID", Set_DumpPMKID_Proc},
    {"RADIUS_Server", Set_RADIUS_Server_Proc, CMD_FOR_BSS},
    {"RADIUS_Port", Set_RADIUS_Port_Proc, CMD_FOR_BSS},
    {"RADIUS_Key", Set_RADIUS_Key_Proc, CMD_FOR_BSS},
};
const COMMAND_FILE ap_cfg_security_cmds{.set = kSet};
