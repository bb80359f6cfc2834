#include "ql_wifi/embedded/common/wps/wsc_types.h"

#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <span>

namespace {

struct TYPE {
    u32 bits; // AKM_*; the row applies to a mode that contains all these bits
    u16 type;
};
constexpr TYPE kAuthTypes[] = {
    // WscGetAuthType() uses the first row that applies.
    {AKM_OPEN, 0x01}, {AKM_SHARED, 0x04}, {AKM_WPANONE, 0x80}, {AKM_WPA1WPA2, 0x18}, {AKM_WPAPSKWPA2PSK, 0x22},
    {AKM_WPA, 0x08},  {AKM_WPAPSK, 0x02}, {AKM_WPA2, 0x10},    {AKM_WPA2PSK, 0x20},
};

struct CIPHER_TYPE {
    u16 type;
    u32 cipher;
};
constexpr CIPHER_TYPE kEncryTypes[] = {
    {1, CIPHER_NONE}, {2, CIPHER_WEP}, {4, CIPHER_TKIP}, {8, CIPHER_CCMP128}, {12, CIPHER_TKIPCCMP128},
};

struct TYPE_NAME {
    u16 type;
    const char *name;
};
constexpr TYPE_NAME kAuthNames[] = {
    {0x01, "OPEN"}, {0x02, "WPAPSK"}, {0x04, "SHARED"},  {0x05, "WEPAUTO"},
    {0x08, "WPA"},  {0x10, "WPA2"},   {0x20, "WPA2PSK"}, {0x80, "WPANONE"},
};
constexpr TYPE_NAME kEncryNames[] = {{1, "NONE"}, {2, "WEP"}, {4, "TKIP"}, {8, "AES"}};

const char *wsc_type_name(std::span<const TYPE_NAME> names, u16 type, const char *otherwise)
{
    for (const TYPE_NAME &row : names)
        if (row.type == type)
            return row.name;
    return otherwise;
}

} // namespace

u16 WscGetAuthType(u32 auth_mode)
{
    for (const TYPE &row : kAuthTypes)
        if ((auth_mode & row.bits) == row.bits)
            return row.type;
    return 1;
}

u16 WscGetEncryType(u32 cipher)
{
    if (cipher & CIPHER_NONE)
        return 1;
    if (cipher & CIPHER_WEP)
        return 2;
    if ((cipher & CIPHER_TKIPCCMP128) == CIPHER_TKIPCCMP128)
        return 12;
    return cipher & CIPHER_TKIP ? 4 : 8;
}

u32 WscGetAuthMode(u16 auth_type)
{
    // WPA and WPA2 with 802.1X. The driver may send this type, but this function returns 0 for it.
    constexpr u16 both_enterprise = 0x18;
    for (const TYPE &row : kAuthTypes)
        if (row.type == auth_type && auth_type != both_enterprise)
            return row.bits;
    return 0;
}

u32 WscGetWepStatus(u16 encry_type)
{
    for (const CIPHER_TYPE &row : kEncryTypes)
        if (row.type == encry_type)
            return row.cipher;
    return 0;
}

const char *WscGetAuthTypeStr(u16 auth_type) { return wsc_type_name(kAuthNames, auth_type, "WPAPSKWPA2PSK"); }
const char *WscGetEncryTypeStr(u16 encry_type) { return wsc_type_name(kEncryNames, encry_type, "TKIPAES"); }

// Stores the authentication mode for the next start of the BSS. Until then, the stations stay connected, and the
// beacons announce the current mode.
void WscSetAuthMode(VSMP_ADAPTER *pAd, u32 apidx, const char *keyword)
{
    u32 &mode = pAd->ApCfg.MBSSID[apidx].wdev.SecConfig.NextAuthMode;
    parse_auth_mode(keyword, &mode);
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) %s::(AuthMode=0x%x)\n", apidx, __func__, mode);
}

void WscSetEncrypType(VSMP_ADAPTER *pAd, u32 apidx, const char *keyword)
{
    u32 &cipher = pAd->ApCfg.MBSSID[apidx].wdev.SecConfig.NextCipher;
    parse_cipher(keyword, &cipher);
    LOG(LOG_CFG, LOG_TRACE, "IF(vn%d) %s::(EncrypType=0x%x)\n", apidx, __func__, cipher);
}
