// OID requests: ioctls with a 16-bit code, by which daemons and tools query values, set values or start an action.
// Codes without OID_SET_FLAG are listed in ap_query.cpp, codes with this flag in ap_set_info.cpp.
#pragma once

#include "ql_wifi/embedded/common/commands/reply_text.h"
#include "ql_wifi/records/adapter.h"

// OID codes. Daemons and tools send these numbers, so they never change.
enum : u16 {
    OID_802_11_NETWORK_TYPES_SUPPORTED = 0x103,
    VS_QUERY_SIGNAL_CONTEXT = 0x402,
    VS_SET_IAPP_PID = 0x404,
    VS_SET_APD_PID = 0x405,
    VS_SET_DEL_MAC_ENTRY = 0x406,
    VS_OID_802_11_COUNTRY_REGION = 0x507,
    OID_802_11_SSID = 0x509,
    OID_802_11_BSSID = 0x50A,
    VS_OID_802_11_PHY_MODE = 0x50C,
    VS_OID_802_11_PREAMBLE = 0x50F,
    OID_802_11_WEP_STATUS = 0x510,
    OID_802_11_AUTHENTICATION_MODE = 0x511,
    OID_802_11_TX_PACKET_BURST = 0x522,
    OID_802_11_DEAUTHENTICATION = 0x526,
    VS_OID_ACL_LIST_QUERY = 0x52A,
    OID_802_11_PASSPHRASE = 0x52B,
    OID_802_11_CHANNEL_WIDTH = 0x52C,
    OID_802_11_BEACON_PERIOD = 0x52D,
    OID_802_11_HT_STBC = 0x52E,
    OID_802_11_UAPSD = 0x52F,
    OID_802_11_COEXISTENCE = 0x530,
    OID_802_11_AMSDU = 0x531,
    OID_802_11_AMPDU = 0x532,
    OID_802_11_ASSOLIST = 0x534,
    OID_802_11_CURRENT_CRED = 0x535,
    OID_802_11_SCAN_STATUS = 0x536,
    OID_802_DOT1X_RADIUS_CONF = 0x540,
    VS_OID_802_11_WPA2_ADD_PMKID_CACHE = 0x541,
    OID_802_DOT1X_RADIUS_DATA = 0x542,
    OID_802_DOT1X_ADD_WPA_KEY = 0x543,
    OID_802_DOT1X_STATIC_WEP_COPY = 0x544,
    OID_802_DOT1X_IDLE_TIMEOUT = 0x545,
    OID_802_DOT1X_QUERY_STA_AID = 0x549,
    VS_OID_VERSION_INFO = 0x608,
    VS_OID_APCLI_LINK_STATUS = 0x60B,
    OID_802_11_STATISTICS = 0x60E,
    VS_OID_802_11_TX_POWER_LEVEL_1 = 0x614,
    OID_802_11_SET_IEEE8021X = 0x617,
    VS_OID_802_11_QUERY_WMM = 0x63E,
    VS_OID_MBSS_STATISTICS = 0x67D,
    OID_802_11_CURRENTCHANNEL = 0x712,
    VS_OID_BSS_MAC_ADDRESS = 0x713,
    VS_OID_APCLI_WSC_PIN_CODE = 0x74A,
    VS_OID_WSC_FRAGMENT_SIZE = 0x74D,
    VS_OID_WSC_V2_SUPPORT = 0x74E,
    VS_OID_WSC_CONFIG_STATUS = 0x74F,
    VS_OID_802_11_WSC_QUERY_PROFILE = 0x750,
    VS_OID_WSC_QUERY_STATUS = 0x751,
    VS_OID_WSC_PIN_CODE = 0x752,
    VS_OID_WSC_QUERY_UUID = 0x753,
    VS_OID_WSC_SET_SELECTED_REGISTRAR = 0x754,
    VS_OID_WSC_EAPMSG = 0x755,
    VS_OID_WSC_READ_UFD_FILE = 0x75A,
    VS_OID_WSC_WRITE_UFD_FILE = 0x75B,
    VS_OID_WSC_QUERY_PEER_INFO_ON_RUNNING = 0x75C,
    VS_OID_WSC_MAC_ADDRESS = 0x760,
    OID_802_11_VOW_BASE = 0x960,
    OID_802_11_VOW_BW_AT_EN = 0x961,
    OID_802_11_VOW_BW_TPUT_EN = 0x962,
    OID_802_11_VOW_ATF_EN = 0x963,
    OID_802_11_VOW_RX_EN = 0x964,
    OID_802_11_VOW_GROUP_MAX_RATE = 0x965,
    OID_802_11_VOW_GROUP_MIN_RATE = 0x966,
    OID_802_11_VOW_GROUP_MAX_RATIO = 0x967,
    OID_802_11_VOW_GROUP_MIN_RATIO = 0x968,
    OID_802_11_WIFISPECTRUM_SET_PARAMETER = 0x970,
    OID_802_11_WIFISPECTRUM_GET_CAPTURE_STOP_INFO = 0x971,
    OID_802_11_WIFISPECTRUM_DUMP_RAW_DATA = 0x972,
    OID_802_11_WIFISPECTRUM_GET_CAPTURE_BW = 0x973,
    OID_802_11_WIFISPECTRUM_GET_CENTRAL_FREQ = 0x974,
};
constexpr u16 OID_SET_FLAG = 0x8000; // bit of an OID code; marks requests that set a value, and a few others

struct INFO_REQUEST {
    VSMP_ADAPTER *pAd;
    IOCTL_REQ_DATA *req;
    WDEV *wdev; // the BSS or client link for which the request was sent
    WSC_CTRL *wsc;
    MBSS_ENTRY *bss;   // null: the request is for a client link
    APCLI_ENTRY *link; // null: the request is for a BSS
};
struct INFO_ROW {
    u16 code;
    int (*serve)(const INFO_REQUEST &); // returns 0 or a negative error code
    u8 target;                          // CMD_FOR_*
};

struct SSID_RECORD { // the value of OID_802_11_SSID
    le32 length;
    char text[SSID_LEN_MAX];
};
WIRE_SIZE(SSID_RECORD, 36);

int VSMPAPQueryInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code);
int VSMPAPSetInformation(VSMP_ADAPTER *, IOCTL_REQ_DATA *, u16 code); // code: includes OID_SET_FLAG

// Calls the handler for this code. Returns -T_EOPNOTSUPP if "rows" contains no handler for this code and kind of
// interface.
int serve_oid_request(VSMP_ADAPTER *, IOCTL_REQ_DATA *, std::span<const INFO_ROW>, u16 code);

template <class Record>
int copy_record_to_user(const INFO_REQUEST &info, const Record &record)
{
    return copy_reply_to_caller(info.req, {reinterpret_cast<const u8 *>(&record), sizeof record});
}
