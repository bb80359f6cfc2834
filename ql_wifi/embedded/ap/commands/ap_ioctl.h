// Receives ioctls and other requests from entry/ for the access point. Requests without a handler here are passed
// on to VSMP_COM_IoctlHandle().
#pragma once

#include "ql_wifi/embedded/common/commands/cmm_ioctl.h"

enum : u32 {
    CMD_VSPRIV_IOCTL_SET_WSC_OOB = 1,
    CMD_VSPRIV_IOCTL_GET_MAC_TABLE = 2,
    CMD_VSPRIV_IOCTL_GET_SITE_SURVEY = 3,
    CMD_VSPRIV_IOCTL_STATISTICS = 4,
    CMD_VSPRIV_IOCTL_RX_STATISTICS = 5,
    CMD_VSPRIV_IOCTL_GET_BA_TABLE = 6,
    CMD_VSPRIV_IOCTL_E2P = 7,
    CMD_VSPRIV_IOCTL_BBP = 8,
    CMD_VSPRIV_IOCTL_MAC = 9,
    CMD_VSPRIV_IOCTL_RF = 10,
    CMD_VSPRIV_IOCTL_INFORMATION = 11,
    CMD_VSPRIV_IOCTL_PRIV_SET = 12,
    CMD_VSPRIV_IOCTL_PRIV_SHOW = 13,
    CMD_VSPRIV_IOCTL_GET_MAC_TABLE_STAINFO = 18,
    CMD_VSPRIV_IOCTL_AP_BEACON_UPDATE = 19,
    CMD_VSPRIV_IOCTL_MBSS_OPEN = 20,
    CMD_VSPRIV_IOCTL_MBSS_CLOSE = 21,
    CMD_VSPRIV_IOCTL_MBSS_INIT = 22,
    CMD_VSPRIV_IOCTL_MBSS_REMOVE = 23,
    CMD_VSPRIV_IOCTL_MBSS_CR_ENABLE = 24,
    CMD_VSPRIV_IOCTL_MBSS_CR_DISABLE = 25,
    CMD_VSPRIV_IOCTL_GET_WSC_PROFILE = 26,
    CMD_VSPRIV_IOCTL_WSC_INIT = 27,
    CMD_VSPRIV_IOCTL_APC_UP = 28,
    CMD_VSPRIV_IOCTL_APC_DISCONNECT = 29,
    CMD_VSPRIV_IOCTL_APC_INIT = 30,
    CMD_VSPRIV_IOCTL_APC_OPEN = 31,
    CMD_VSPRIV_IOCTL_APC_CLOSE = 32,
    CMD_VSPRIV_IOCTL_APC_REMOVE = 33,
    CMD_VSPRIV_IOCTL_MAIN_OPEN = 34,
    CMD_VSPRIV_IOCTL_PREPARE = 35,   // data: IOCTL_TARGET_QUERY
    CMD_VSPRIV_IOCTL_SIOCGIWAP = 36, // data: u8[6], which receives the BSSID; extra: IOCTL_IF_TYPE_*
    // copies the BSSID to the request's user buffer; does nothing for a client link
    CMD_VSPRIV_IOCTL_SIOCGIFHWADDR = 37,
    CMD_VSPRIV_IOCTL_SIOCGIWESSID = 38, // data: SSID_REQ
};

struct SSID_REQ {
    u32 priv_flags;   // IOCTL_IF_TYPE_*
    u32 index;        // index of the BSS; not used for a client link
    const char *ssid; // result; null: the client link is not connected, or the BSS doesn't exist
    u32 length;       // result: length of "ssid"
};

int VSMP_AP_IoctlHandle(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u32 code, u32 subcode, void *data, uptr extra);
