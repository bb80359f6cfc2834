#include "ql_wifi/embedded/common/wps/wsc_types.h"

#include "ql_wifi/records/security.h"

#include <span>

namespace {

struct TYPE {
    u32 bits; // all of them
    u16 type;
};
constexpr TYPE kAuthTypes[] = {
    // the first that fits
    {AKM_OPEN, 0x01}, {AKM_SHARED, 0x04}, {AKM_WPANONE, 0x80}, {AKM_WPA1WPA2, 0x18}, {AKM_WPAPSKWPA2PSK, 0x22},
    {AKM_WPA, 0x08},  {AKM_WPAPSK, 0x02}, {AKM_WPA2, 0x10},    {AKM_WPA2PSK, 0x20},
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

const char *name_of(std::span<const TYPE_NAME> names, u16 type, const char *otherwise)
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

const char *WscGetAuthTypeStr(u16 auth_type) { return name_of(kAuthNames, auth_type, "WPAPSKWPA2PSK"); }
const char *WscGetEncryTypeStr(u16 encry_type) { return name_of(kEncryNames, encry_type, "TKIPAES"); }
